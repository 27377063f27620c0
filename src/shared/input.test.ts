// What people type: addresses, hotkeys, colours, variables, names and mentions.
import { describe, expect, test } from "vitest";
import { hexToRgba, hexToRgbaOrEmpty } from "./colors.ts";
import { formatEnvVars, parseEnvText, readEditedEnvText } from "./envText.ts";
import { formatHotkey, hotkeyFromEvent, normalizeHotkey, normalizeHotkeyKey } from "./hotkeys.ts";
import { escapeHtml, toScriptLiteral } from "./html.ts";
import {
  appendReferencedFiles,
  duplicateBaseNames,
  extractSkillMentions,
  findFileMentionAtCursor,
  findSkillMentionAtCursor,
  splitReferencedFiles,
} from "./mentions.ts";
import {
  inferRepoName,
  isGitRemoteUrl,
  isPlainFolderName,
  sanitizeProjectName,
  toPackageName,
  toProjectDirName,
} from "./projectNames.ts";
import { isVersionNewer } from "./semver.ts";
import {
  detectPreviewUrlFromOutput,
  isAllowedPreviewUrl,
  normalizeWebUrl,
  previewPartition,
  safeLinkHref,
  searchQueryUrl,
} from "./urls.ts";

describe("addresses", () => {
  // Text before an @ is only user info, and localhost at the start of a longer name is another
  // host. localhost:3000 fails because it parses with localhost: as its scheme.
  test.each([
    ["http://LOCALHOST:5173/a?b", true],
    ["https://127.0.0.1", true],
    ["http://localhost.evil.com", false],
    ["http://localhost@evil.com", false],
    ["http://0.0.0.0:3000", false],
    ["file:///localhost", false],
    ["localhost:3000", false],
  ])("%s is a local preview: %s", (url, allowed) => expect(isAllowedPreviewUrl(url)).toBe(allowed));

  // A bare name gets https. The URL parser also lowercases the scheme and drops port 80, the
  // default for http.
  test.each([
    [" Example.com ", "https://example.com/"],
    ["HTTP://a.b:80", "http://a.b/"],
    ["exa mple.com", undefined],
    ["http://", undefined],
    ["javascript:alert(1)", undefined],
    [" ", undefined],
  ])("%j reads %s", (text, url) => expect(normalizeWebUrl(text)).toBe(url));

  test("links of agents lead to web addresses or nowhere", () => {
    // URL parsers drop line breaks, so a browser would read the third entry as a javascript:
    // address.
    const hrefs = [" HTTPS://a.b", "mailto:a@b", "java\nscript:x", "/x", undefined];
    expect(hrefs.map(safeLinkHref)).toEqual([" HTTPS://a.b", "#", "#", "#", "#"]);
    const queries = ["typescript", "react.dev", "localhost:3000", "how to use node.js", "std::vector", "http://x"];
    // Only whether an address comes back is checked. A dot isn't enough in a question with spaces,
    // nor is a colon, as in std::vector.
    expect(queries.map(searchQueryUrl).map(Boolean)).toEqual([false, true, true, false, false, true]);
  });

  test("previews", () => {
    // The network address comes first but is passed over, and the quote after the local one must
    // not become part of the result.
    const output = 'Network: http://192.168.0.2:5173/ Local: "http://localhost:5173/" http://localhost:1';
    expect(detectPreviewUrlFromOutput(output)).toBe("http://localhost:5173/");
    expect(["My App!", " ", "a_b-1"].map(previewPartition)).toEqual([
      "persist:tamsel-preview-my-app-",
      "persist:tamsel-preview-default",
      "persist:tamsel-preview-a_b-1",
    ]);
  });
});

describe("hotkeys", () => {
  // The last word is the key and those before it are held modifiers. The space key needs a word of
  // its own because the text is split at spaces.
  const press = (text: string) => {
    const held = text.split(" ");
    const key = held.pop()!;
    const [metaKey, ctrlKey, altKey, shiftKey] = ["cmd", "ctrl", "alt", "shift"].map((name) => held.includes(name));
    return { key: key === "space" ? " " : key, metaKey, ctrlKey, altKey, shiftKey } as Parameters<
      typeof formatHotkey
    >[0];
  };

  // The columns are the press, formatHotkey's text and hotkeyFromEvent's result. F5 alone has a
  // text but no hotkey, as that needs Cmd or Ctrl. In the last row the key is itself a modifier,
  // so the text is empty and becomes undefined.
  test.each([
    ["ctrl k", "Mod+K", "Mod+K"],
    ["cmd ctrl k", "Mod+K", "Mod+K"],
    ["cmd alt shift F5", "Mod+Alt+Shift+F5", "Mod+Alt+Shift+F5"],
    ["ctrl space", "Mod+Space", "Mod+Space"],
    ["ctrl shift +", "Mod+Shift+Plus", "Mod+Shift+Plus"],
    ["F5", "F5", undefined],
    ["shift A", "Shift+A", undefined],
    ["a", "", undefined],
    ["ctrl Control", "", undefined],
  ])("%s", (keys, text, hotkey) => {
    expect(formatHotkey(press(keys))).toBe(text);
    expect(hotkeyFromEvent(press(keys))).toBe(hotkey);
    // A finished hotkey must survive another normalising. That is why the + key is written Plus:
    // normalizeHotkey splits at +, so a bare one would vanish.
    if (hotkey) expect(normalizeHotkey(hotkey)).toBe(hotkey);
  });

  // Modifiers may come in any order, but join writes Mod, Alt, Shift. In "Mod+a+b" the second key
  // overwrites the first, and "+" splits into blanks that leave no key.
  test.each([
    ["ctrl+k", "Mod+K"],
    ["Shift + Cmd + p", "Mod+Shift+P"],
    ["option+mod+esc", "Mod+Alt+Escape"],
    ["Mod+a+b", "Mod+B"],
    ["Alt+F5", ""],
    ["Mod", ""],
    ["+", ""],
  ])("stored %j", (text, hotkey) => expect(normalizeHotkey(text)).toBe(hotkey));

  test("key names", () => {
    // The function key pattern ends at 24, so f25 becomes F25 only through the general capital
    // first letter. ESCAPE stays as it is because the table knows esc, not escape.
    const names = ["ESC", " arrowleft ", "f12", "f25", "ESCAPE", "é", ""].map(normalizeHotkeyKey);
    expect(names).toEqual(["Escape", "ArrowLeft", "F12", "F25", "ESCAPE", "É", ""]);
  });
});

test("colours", () => {
  // Short forms double their digits: #abc is aa, bb, cc, or 170, 187, 204. The last three inputs
  // share one fallback colour.
  expect(["#abc", " #2563EB ", "##abc", "#aabbccdd", ""].map((color) => hexToRgba(color, 0.3))).toEqual([
    "rgba(170, 187, 204, 0.3)",
    "rgba(37, 99, 235, 0.3)",
    ...Array(3).fill("rgba(100, 116, 139, 0.3)"),
  ]);
  expect(hexToRgbaOrEmpty("red", 1)).toBe("");
});

describe("environment text", () => {
  test("reads what people paste", () => {
    const text = "# a\r\nA=1\r\n\nexport  B = x\nC=\nD=a=b\nA=2\n__proto__=p";
    // Entries show order and own keys; assigning a string to __proto__ on a plain object would
    // leave no entry. The second A replaces the value but keeps the first place, and D is split at
    // its first = only.
    expect(Object.entries(parseEnvText(text))).toEqual([
      ["A", "2"],
      ["B", " x"],
      ["C", ""],
      ["D", "a=b"],
      ["__proto__", "p"],
    ]);
  });
  test.each([
    ["A=1\n=x", "Line 2: expected KEY=value"],
    ["word", "Line 1: expected KEY=value"],
    ["1A=x", 'Line 1: invalid key "1A"'],
  ])("%j", (text, message) => expect(() => parseEnvText(text)).toThrow(message));
  test("an untouched text keeps values with line breaks", () => {
    // A line break inside a value clashes with one variable per line, so the reader gets the
    // stored variables beside the text.
    const stored = { KEY: "a\nb" };
    expect(readEditedEnvText(formatEnvVars(stored), stored)).toEqual(stored);
  });
});

test("names of projects, folders and packages", () => {
  expect([" a / b ", "//", " \\a"].map(sanitizeProjectName)).toEqual(["a b", "", "a"]);
  expect(["a b", "..", "a/b", "a\0", ""].map(isPlainFolderName)).toEqual([true, false, false, false, false]);
  // Only lengths are compared: six characters are left of the first name, and 99 are cut to 96.
  expect(["--My: App?--", "a".repeat(99)].map((name) => toProjectDirName(name).length)).toEqual([6, 96]);
  const urls = ["https://x.y/a/Repo.GIT/", "git@x.y:repo.git", "https://"];
  expect(urls.map(inferRepoName)).toEqual(["Repo", "repo", "project"]);
  expect(["My App!", "-", "Ä"].map(toPackageName)).toEqual(["my-app", "app", "app"]);
  // A colon alone doesn't make a remote, as the Windows path shows, and neither does the short
  // owner/repo form.
  const remotes = ["me@host:a/b", "GIT@x", "ssh://x", "/home/a", "owner/repo", "C:\\a"];
  expect(remotes.map(isGitRemoteUrl)).toEqual([true, true, true, false, false, false]);
});

// Numeric parts compare as numbers, so 10 beats 9 and beta.11 beats beta.2, where text order would
// say the opposite. A release outranks its own beta, and a numeric pre-release part ranks below a
// word.
test.each([
  ["1.2.3", "v1.2.3", false],
  ["1.10.0", "1.9.9", true],
  ["1.2.3", "1.2.3-beta", true],
  ["1.2.3-beta.11", "1.2.3-beta.2", true],
  ["1.2.3-beta", "1.2.3-beta.1", false],
  ["1.2.3-1", "1.2.3-a", false],
  ["1.2", "1.3", true],
])("%s is newer than %s: %s", (candidate, current, newer) => expect(isVersionNewer(candidate, current)).toBe(newer));

describe("mentions", () => {
  // The capital in Review, written /review in the texts, shows that case is ignored and that the
  // skill's own spelling is returned.
  const skill = (name: string, enabled = true) => ({ name, path: `/${name}`, enabled, description: "", scope: "user" });
  const skills = [skill("Review"), skill("deploy"), skill("off", false)];

  // A repeated mention yields its skill once. Paths, a marker word followed by a comma and
  // disabled skills stay in the text. In the last row the indentation survives, and the line
  // holding only /deploy goes as a whole.
  test.each([
    ["Please /review this", "Please this", ["Review"]],
    ["$deploy /DEPLOY and $deploy", "and", ["deploy"]],
    ["/usr/local/bin /review, $off", "/usr/local/bin /review, $off", []],
    [" \n", "", []],
    ["if x:\n    $review go()\n\n    /deploy\n\treturn", "if x:\n    go()\n\n\treturn", ["Review", "deploy"]],
  ])("%j", (text, remainder, names) => {
    const found = extractSkillMentions(text, skills);
    expect(found.remainder).toBe(remainder);
    expect(found.skills.map((found) => found.name)).toEqual(names);
  });

  test.each([
    ["@", 9, { start: 0, end: 1, query: "" }],
    ["see (@src/a", 11, { start: 5, end: 11, query: "src/a" }],
    ["see @src/a", 7, { start: 4, end: 7, query: "sr" }],
    ["me@host", 7, undefined],
    ["@a b", 4, undefined],
    ["@a", 0, undefined],
  ])("file mention in %j at %d", (text, caret, match) => {
    const found = findFileMentionAtCursor(text, caret);
    if (match) expect(found).toMatchObject(match);
    else expect(found).toBeUndefined();
  });

  test("skill mentions end at other markers", () => {
    // The caret at 99 lies beyond these texts, so the search starts from their ends.
    const texts = ["/rev", "a $", "src/rev", "$a@b", "/a/b"];
    expect(texts.map((text) => findSkillMentionAtCursor(text, 99)?.marker)).toEqual([
      "/",
      "$",
      undefined,
      undefined,
      undefined,
    ]);
  });

  test("referenced files", () => {
    expect(duplicateBaseNames(["a/x.ts", "b\\x.ts", "y.ts", "c/x.ts"])).toEqual(new Set(["x.ts"]));
    expect(appendReferencedFiles("Go", ["a"])).toBe("Go\n\nReferenced files:\n- a");
    // Appending and then splitting must return the same parts. The third text looks like a file
    // block but goes on after its list, so it has to stay text.
    for (const [text, paths] of [
      ["Go", ["a b", "c"]],
      ["", ["a"]],
      ["Referenced files:\n- x\nand more", []],
    ] as const) {
      expect(splitReferencedFiles(appendReferencedFiles(text, [...paths]))).toEqual({ text, paths });
    }
  });
});

test("text can't leave its place in a page", () => {
  // The replacement is a single pass, so the & of a new entity isn't escaped again.
  expect(escapeHtml(`<a href="x">&'`)).toBe("&lt;a href=&quot;x&quot;&gt;&amp;&#39;");
  expect(toScriptLiteral("</script>")).toBe('"\\u003c/script>"');
});
