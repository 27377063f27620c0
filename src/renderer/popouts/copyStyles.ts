/** Gives a window that this page writes the page's own styles. Addresses in them hold wherever the window stands. */
export function copyStyles(from: Document, to: Document): void {
  const style = to.createElement("style");
  style.textContent = [...from.styleSheets]
    .map((sheet) => {
      const base = sheet.href ?? from.baseURI;
      const rules = [...sheet.cssRules].map((rule) => rule.cssText).join("\n");
      return rules.replace(/url\("([^"]+)"\)/g, (_, address: string) => `url("${new URL(address, base).href}")`);
    })
    .join("\n");
  to.head.append(style);
}
