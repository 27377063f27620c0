// Every piece in every state, for development: `node_modules/.bin/vite src/ui`, then /gallery.html?theme=linen.
import { Play, Plus, Search, Settings } from "lucide-react";
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { themeOptions } from "../shared/defaults.ts";
import type { Theme } from "../shared/records/index.ts";
import {
  applyTheme,
  Badge,
  Button,
  Checkbox,
  Dot,
  EmptyState,
  Field,
  IconButton,
  installTooltips,
  KeyCap,
  LineCounts,
  SettingsToggle,
  Spinner,
  Tabs,
  TextArea,
  TextField,
} from "./index.ts";
import "./gallery.css";

function Show({ title, wide, children }: { title: string; wide?: boolean; children: ReactNode }) {
  return (
    <section className={wide ? "gallery-wide" : undefined}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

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
  const [text, setText] = useState("");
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
  const [on, setOn] = useState(true);
  const [tab, setTab] = useState("general");
  const tabs = [
    { value: "general", label: "General" },
    { value: "env", label: "Environment" },
    { value: "links", label: "Web Links" },
    { value: "skills", label: "Skills", disabled: true },
  ];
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

function Gallery() {
  const [theme, setTheme] = useState((new URLSearchParams(location.search).get("theme") as Theme) ?? "midnight");
  applyTheme(theme);
  return (
    <main className="gallery">
      <Tabs label="Theme" tabs={themeOptions} value={theme} onChange={setTheme} />
      <div className="gallery-pieces">
        <Buttons />
        <Fields />
        <Choices />
        <Marks />
      </div>
    </main>
  );
}

installTooltips();
createRoot(document.getElementById("root")!).render(<Gallery />);
