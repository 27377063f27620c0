// Every piece in every state, for development: `node_modules/.bin/vite src/ui`, then /gallery.html?theme=linen.
import { ChevronDown, Pencil, Pin, Play, Plus, Search, Settings, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { workspaceColorPalette } from "../shared/colors.ts";
import { themeOptions } from "../shared/defaults.ts";
import { HARNESS_DESCRIPTORS } from "../shared/harness/catalogue.ts";
import { MODEL_PROVIDERS } from "../shared/harness/providers.ts";
import type { Theme } from "../shared/records/index.ts";
import {
  AppIcon,
  applyTheme,
  askConfirm,
  askText,
  Badge,
  Button,
  Checkbox,
  ColorSwatchRow,
  contextMenuPoint,
  DiffBlock,
  Dot,
  DurationLabel,
  EmptyState,
  Field,
  HarnessBadge,
  IconButton,
  installTooltips,
  KeyCap,
  LineCounts,
  Markdown,
  Menu,
  MenuItem,
  MenuSeparator,
  Modal,
  ModelProviderIcon,
  type Point,
  Popover,
  ResizeHandle,
  Select,
  SettingsToggle,
  ShellCommandTokens,
  Spinner,
  Tabs,
  TextArea,
  TextField,
  VirtualList,
} from "./index.ts";
import "./gallery.css";

/**
 * Frames one group of samples under a heading. Without `wide` the class is undefined, and React
 * then writes no class attribute.
 */
function Show({ title, wide, children }: { title: string; wide?: boolean; children: ReactNode }) {
  return (
    <section className={wide ? "gallery-wide" : undefined}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

/**
 * Draws one row per size, the four kinds first and then the busy, disabled, lit and icon-only
 * forms. The `as const` on both lists keeps the literal types that Button asks for in `size` and
 * `kind`; plain arrays would widen to string and fail the type check. No press handlers are
 * passed, so the samples are there for their looks, focus and tooltips.
 */
function Buttons() {
  return (
    <Show title="Buttons">
      {(["large", "normal", "small"] as const).map((size) => (
        <div key={size} className="gallery-row">
          {(["primary", "outline", "quiet", "danger"] as const).map((kind) => (
            <Button key={kind} kind={kind} size={size}>
              {kind}
            </Button>
          ))}
          <Button size={size} busy>
            Saving...
          </Button>
          <Button size={size} disabled>
            Disabled
          </Button>
          <IconButton size={size} label="Settings" description="Themes, harnesses and keys" shortcut="Ctrl+I">
            <Settings />
          </IconButton>
          <IconButton size={size} label="New" active>
            <Plus />
          </IconButton>
          <IconButton size={size} label="Run" kind="primary">
            <Play />
          </IconButton>
        </div>
      ))}
    </Show>
  );
}

function Fields() {
  // Only the search field is bound to this. The other inputs have a fixed value and, being
  // controlled, return to it after each keystroke, while their handlers still store what was
  // typed. An "x" at the end of "atlas-api" leaves that field as it was and puts "atlas-apix" into
  // the search field.
  const [text, setText] = useState("");
  // The address sample sets `invalid` on the control and `error` on the Field around it. The first
  // gives the look and aria-invalid, the second the message; neither brings the other along.
  return (
    <Show title="Text">
      <TextField icon={<Search />} placeholder="Search threads" value={text} onChange={setText} />
      <Field label="Project name" hint="Shown in the sidebar">
        <TextField value="atlas-api" onChange={setText} />
      </Field>
      <Field label="Address" error="Only http and https addresses can be opened.">
        <TextField invalid value="ftp://example" onChange={setText} />
      </Field>
      <Field label="Environment">
        <TextArea mono value={"API_BASE=http://localhost:3000\nLOG_LEVEL=debug"} onChange={setText} />
      </Field>
      <TextField disabled value="Can't be changed" onChange={setText} />
    </Show>
  );
}

function Choices() {
  // Switches and checkboxes share this flag, some as it is and some negated, so both states are in
  // sight whatever its value.
  const [on, setOn] = useState(true);
  // The three tab rows share this value, so a choice in one moves the other two and the looks can
  // be compared on the same tab.
  const [tab, setTab] = useState("general");
  // The disabled entry shows that the arrow keys pass over it: Tabs drops disabled ones before it
  // steps, so ArrowRight on "links" wraps round to "general", and ArrowLeft on "general" goes to
  // "links".
  const tabs = [
    { value: "general", label: "General" },
    { value: "env", label: "Environment" },
    { value: "links", label: "Web Links" },
    { value: "skills", label: "Skills", disabled: true },
  ];
  // The last switch and the last checkbox have a fixed state and are disabled. They still get a
  // handler because their props require one.
  return (
    <Show title="Choices">
      <div className="gallery-row">
        <SettingsToggle label="Notes" enabled={on} onToggle={setOn} />
        <SettingsToggle label="Notes" enabled={!on} onToggle={() => setOn(!on)} />
        <SettingsToggle label="Notes" className="settings-toggle-btn-compact" enabled={on} onToggle={setOn} />
        <SettingsToggle label="Notes" className="settings-toggle-btn-compact" enabled={!on} onToggle={setOn} />
        <SettingsToggle label="Notes" disabled enabled onToggle={setOn} />
      </div>
      <div className="gallery-row">
        <Checkbox checked={on} onChange={setOn}>
          Start with the project
        </Checkbox>
        <Checkbox checked={!on} onChange={() => setOn(!on)}>
          Keep running
        </Checkbox>
        <Checkbox checked disabled onChange={setOn}>
          Fixed
        </Checkbox>
      </div>
      <Tabs label="Part" tabs={tabs} value={tab} onChange={setTab} />
      <Tabs label="Part" look="line" tabs={tabs} value={tab} onChange={setTab} />
      <Tabs label="Part" look="side" tabs={tabs} value={tab} onChange={setTab} />
    </Show>
  );
}

/**
 * Samples without state. A Badge or Dot without a tone gets only its base class, and the square
 * Dots take an inline colour instead of a tone.
 */
function Marks() {
  return (
    <Show title="Marks">
      <div className="gallery-row">
        <Badge>0.1.4</Badge>
        <Badge>6</Badge>
        <Badge>2 running</Badge>
        <Badge tone="ok">passed</Badge>
        <Badge tone="bad">failed</Badge>
        <Badge tone="warn">Needs input</Badge>
        <Badge tone="accent">3</Badge>
      </div>
      <div className="gallery-row">
        <Spinner />
        <Spinner turtle />
        <Dot />
        <Dot tone="accent" />
        <Dot tone="ok" />
        <Dot tone="warn" />
        <Dot tone="bad" />
        <Dot square color="#2563eb" />
        <Dot square color="#059669" />
        <LineCounts added={128} removed={34} />
        <KeyCap keys="Ctrl+Shift+P" />
      </div>
      <EmptyState icon={<Plus />} title="No projects yet" action={<Button kind="primary">Add project</Button>}>
        Choose a folder on this computer, clone a repository or start something new.
      </EmptyState>
    </Show>
  );
}

/**
 * Menu, popover and dialog are each built only while their state is set, and their `onClose`
 * resets it. Results of the menu items and the two asking dialogs run through `note` into the
 * output element.
 */
function Overlays() {
  const [choice, setChoice] = useState<string>("workspace-write");
  // Undefined means no colour, which the clear swatch sets and then shows as pressed. The row in
  // the menu shares this state but has no clear swatch.
  const [color, setColor] = useState<string | undefined>("#2563EB");
  // An Element when the button opened the menu, a point when a right click did; Menu takes either
  // as its anchor. The right click works on the buttons too, since the event bubbles up to their
  // row.
  const [menu, setMenu] = useState<Element | Point | null>(null);
  // Holds the button rather than a flag, because Popover needs something to hang from. The list
  // inside has 5000 rows but draws few: in a view 300 pixels high, scrolled to the top, 300 / 30 =
  // 10 rows plus twice the overscan of 6 make 22.
  const [popover, setPopover] = useState<Element | null>(null);
  // A boolean is enough, as Modal takes no anchor. Cancel closes the dialog; Save and Remove
  // Project have no handler.
  const [dialog, setDialog] = useState(false);
  // Inside this component the name hides the module's `answer`, the Markdown sample.
  const [answer, setAnswer] = useState("");
  // Takes unknown because it records results of several kinds. JSON keeps them apart: the text
  // "true" is printed with quotes, the boolean without.
  const note = (text: unknown) => setAnswer(JSON.stringify(text));
  // The Select named "Empty" covers the case of no options: its button reads "Select". The two
  // asking buttons await their dialog, so the output changes only once its promise has settled.
  return (
    <Show title="Menus and dialogs">
      <Select
        label="Sandbox mode"
        value={choice}
        onChange={setChoice}
        options={[
          { value: "read-only", label: "Read only", description: "Looks, but changes nothing" },
          { value: "workspace-write", label: "Read + Write", description: "Changes files of the project" },
          { value: "danger-full-access", label: "Full access", description: "No limits at all" },
          { value: "none", label: "Not offered here", disabled: true },
        ]}
      />
      <Select label="Empty" value={undefined} options={[]} onChange={note} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a place to press the right button */}
      <div className="gallery-row" onContextMenu={(event) => setMenu(contextMenuPoint(event))}>
        <Button aria-expanded={Boolean(menu)} onClick={(event) => setMenu(menu ? null : event.currentTarget)}>
          Open menu <ChevronDown />
        </Button>
        <Button onClick={(event) => setPopover(popover ? null : event.currentTarget)}>Open popover</Button>
        <Button onClick={() => setDialog(true)}>Open dialog</Button>
        <Button
          onClick={async () =>
            note(
              await askConfirm({
                title: "Delete thread?",
                message: "Its messages and sub-threads are deleted for good.",
                confirmLabel: "Delete",
                danger: true,
              }),
            )
          }
        >
          Ask
        </Button>
        <Button onClick={async () => note(await askText({ title: "Rename thread", label: "Title", value: "Limits" }))}>
          Ask for text
        </Button>
        <output>{answer}</output>
      </div>
      <ColorSwatchRow
        label="Thread color"
        swatchLabel="Set thread color"
        colors={workspaceColorPalette}
        value={color}
        onChange={setColor}
        clearLabel="Default color"
        onClear={() => setColor(undefined)}
      />
      {menu && (
        <Menu label="Thread" anchor={menu} onClose={() => setMenu(null)}>
          <MenuItem icon={<Pencil />} hint="F2" onSelect={() => note("rename")}>
            Rename
          </MenuItem>
          <MenuItem icon={<Pin />} onSelect={() => note("pin")}>
            Pin
          </MenuItem>
          <MenuItem disabled onSelect={() => note("fork")}>
            Fork
          </MenuItem>
          <MenuSeparator />
          <MenuItem checked onSelect={() => note("newest")}>
            Newest
          </MenuItem>
          <MenuItem checked={false} onSelect={() => note("title")}>
            Title
          </MenuItem>
          <MenuSeparator />
          <ColorSwatchRow
            label="Color"
            swatchLabel="Set color"
            colors={workspaceColorPalette}
            value={color}
            onChange={setColor}
          />
          <MenuSeparator />
          <MenuItem danger icon={<Trash2 />} onSelect={() => note("delete")}>
            Delete
          </MenuItem>
        </Menu>
      )}
      {popover && (
        <Popover anchor={popover} align="end" className="gallery-popover" onClose={() => setPopover(null)}>
          <VirtualList
            count={5000}
            rowHeight={30}
            renderRow={(index) => (
              <div key={index} className="gallery-line">
                feature/branch-{index}
              </div>
            )}
          />
          <Select label="Sort" value="name" options={[{ value: "name", label: "By name" }]} onChange={note} />
        </Popover>
      )}
      {dialog && (
        <Modal
          title="Project Settings"
          onClose={() => setDialog(false)}
          footerStart={
            <Button size="large" kind="danger">
              Remove Project
            </Button>
          }
          footer={
            <>
              <Button size="large" onClick={() => setDialog(false)}>
                Cancel
              </Button>
              <Button size="large" kind="primary">
                Save
              </Button>
            </>
          }
        >
          <Field label="Project name">
            <TextField autoFocus value="atlas-api" onChange={note} />
          </Field>
          <Select label="Workspace" value="a" options={[{ value: "a", label: "Default" }]} onChange={note} />
        </Modal>
      )}
    </Show>
  );
}

/**
 * The badges are built from the harness and provider catalogues, so a new entry turns up here by
 * itself. The ids serve as React keys and must differ within each catalogue.
 */
function Brands() {
  return (
    <Show title="Brands">
      <div className="gallery-row">
        <AppIcon />
        <AppIcon theme="linen" />
        <AppIcon size={48} />
        <AppIcon size={48} theme="linen" />
        {HARNESS_DESCRIPTORS.map((harness) => (
          <HarnessBadge key={harness.id} harness={harness} />
        ))}
      </div>
      <div className="gallery-row">
        {Object.values(MODEL_PROVIDERS).map((provider) => (
          <Badge key={provider.id}>
            <ModelProviderIcon providerId={provider.id} /> {provider.label}
          </Badge>
        ))}
      </div>
    </Show>
  );
}

/**
 * Sample for Markdown with nested and task lists, a table, a quote and code. It also holds a
 * javascript: link, a remote image and raw HTML, to show what the renderer makes of them.
 * Backticks are escaped because a bare one would end the template. The lines start at the margin
 * because indentation would become part of the text, and four spaces can turn a paragraph into a
 * code block.
 */
const answer = `# Limits per tenant

Limits now follow the tenant; requests without one still count by address. See [the guide](https://example.com/limits), or [this](javascript:alert(1)). ![A chart](https://example.com/chart.png)

- \`X-RateLimit-*\` keep their names and now describe the tenant's bucket.
- A tenant that changes plan gets its new size at the **next refill**.
  1. First the bucket
  2. then the _header_

\`\`\`ts
const key = request.tenant?.id ?? request.ip;
const bucket = buckets.get(key) ?? refill(options, now());
\`\`\`

> Old clients keep working.

- [x] Header names
- [ ] Changelog

| Plan | Requests | Window |
| --- | --- | --- |
| Free | 60 | 1 min |
| Team | 600 | 1 min |

<b onclick="alert(1)">HTML stays text</b>`;

/**
 * The first character of each hunk line is its marker, so the leading space of the unchanged lines
 * belongs to the data and must survive reformatting.
 */
const diff = `diff --git a/src/gateway/limiter.ts b/src/gateway/limiter.ts
--- a/src/gateway/limiter.ts
+++ b/src/gateway/limiter.ts
@@ -12,9 +12,14 @@ export function limiter(options: LimiterOptions) {
   const buckets = new Map<string, Bucket>()
-  const key = request.ip
+  const key = request.tenant?.id ?? request.ip
+  const bucket = buckets.get(key) ?? refill(options, now())
   if (bucket.tokens < 1) return tooMany(bucket.resetAt)`;

const longDiff = Array.from({ length: 3000 }, (_, at) => `${"+- "[at % 3]} line ${at}`).join("\n");

function Content() {
  // Holds what Markdown last passed to `onOpenLink` and prints it below the text.
  const [opened, setOpened] = useState("");
  // A fragment, so that the three sections stay direct children of the gallery's container like
  // the other pieces. In the command sample, `$HOME` reaches the component as written, since a
  // dollar without a brace is plain text in a template.
  return (
    <>
      <Show title="Markdown" wide>
        <Markdown content={answer} onOpenLink={setOpened} />
        <output>{opened}</output>
      </Show>
      <Show title="Diff" wide>
        <DiffBlock diff={diff} hideFileHeader />
        <DiffBlock diff={diff} markFileHeaders />
        <DiffBlock diff={longDiff} />
      </Show>
      <Show title="Command and duration" wide>
        <div className="gallery-row">
          <code>
            <ShellCommandTokens command={`rg -n "rate limit" ./src $HOME/notes | sort > out.txt`} />
          </code>
          <DurationLabel ms={11_000} />
        </div>
      </Show>
    </>
  );
}

function Resizing() {
  // Starts within the handle's range of 160 to 400. An arrow key moves it by 16, so ten presses of
  // ArrowRight take it from 240 to 400, where further ones leave it.
  const [width, setWidth] = useState(240);
  // The width goes round in a circle: the handle reports a new one, the state stores it, and the
  // next render passes it to the pane and back to the handle as `size`, from which the next drag
  // or key press starts. `onEnd` is left out because nothing is saved.
  return (
    <Show title="Resize handle">
      <div className="gallery-pane" style={{ width }}>
        {width} px
        <ResizeHandle edge="right" label="Sidebar" size={width} min={160} max={400} onResize={setWidth} />
      </div>
    </Show>
  );
}

/**
 * Holds the theme and lays out the pieces. They take no props and keep their own state, so
 * switching the theme doesn't lose what was typed or chosen in them.
 */
function Gallery() {
  // The address counts for the first render only; later choices live in the state and don't change
  // it. With `?theme=linen` it starts as linen, and without the parameter `get` returns null and
  // midnight is used.
  const [theme, setTheme] = useState((new URLSearchParams(location.search).get("theme") as Theme) ?? "midnight");
  // Runs while rendering, before the pieces below are rendered, and again on each render of this
  // component, so it has to bear repeated calls with the same theme.
  applyTheme(theme);
  return (
    <main className="gallery">
      <Tabs label="Theme" tabs={themeOptions} value={theme} onChange={setTheme} />
      <div className="gallery-pieces">
        <Buttons />
        <Fields />
        <Choices />
        <Marks />
        <Overlays />
        <Brands />
        <Resizing />
        <Content />
      </div>
    </main>
  );
}

// Stands outside the components so that it runs once per page load, not with every render.
// IconButton itself only spreads the props that `tooltip` returns.
installTooltips();
// The page must have an element with the id "root"; the `!` only quiets the type check, and
// createRoot throws on null.
createRoot(document.getElementById("root")!).render(<Gallery />);
