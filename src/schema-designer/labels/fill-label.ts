/** Fills in the names in double braces that have a value. */
export const fillLabel = (label: string, values: Record<string, string | number>): string =>
  label.replace(/\{\{(\w+)\}\}/g, (whole, name) => String(Object.hasOwn(values, name) ? values[name] : whole))
