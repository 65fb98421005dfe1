/** Fills `{{name}}`; what has no value stays as it is written. */
export const interpolate = (template: string, values: Readonly<Record<string, unknown>>): string =>
  // A function, since "$&" in a value would be read as a pattern in a replacing text.
  template.replace(/\{\{(\w+)\}\}/g, (all, name: string) => (Object.hasOwn(values, name) ? String(values[name]) : all));
