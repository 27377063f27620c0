/** The files of a template: project-relative path, text. */
export type TemplateFiles = Record<string, string>;

export const json = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;
export const lines = (...texts: string[]): string => `${texts.join("\n")}\n`;
