import { fillPlaceholders } from './variables'

/** Inside a string a value is text, whatever marks it holds; elsewhere it is JSON of its own. */
export function fillJson(json: string, values: ReadonlyMap<string, string>): string {
  if (!json.includes('{{')) return json
  let isInString = false
  const filled = json.replace(/"|\\.|\{\{[^{}"\\]+\}\}/gs, (part) => {
    if (part === '"') isInString = !isInString
    return fillPlaceholders(part, (name) => {
      const value = values.get(name)
      return value === undefined || !isInString ? value : JSON.stringify(value).slice(1, -1)
    })
  })
  try {
    JSON.parse(filled)
  } catch {
    // The parser's own words would quote the values.
    throw new Error('Invalid JSON in the body once its variables are filled in.')
  }
  return filled
}
