import { type ParseError, parse } from 'jsonc-parser'
import { assertTree } from '../tree-limits'

/** JSON as people type it: with comments, a comma too many, and variables where a value belongs. */
export function readLooseJson(text: string): { value: unknown } | undefined {
  if (!/^\s*(?:[[{"\d-]|\/[/*]|true|false|null)/.test(text)) return undefined
  const errors: ParseError[] = []
  const quoted = text.replace(/"(?:[^"\\\n]|\\.)*"|\{\{[^{}\n]+\}\}/g, (part) =>
    part.startsWith('"') ? part : JSON.stringify(part),
  )
  try {
    const value: unknown = parse(quoted, errors, { allowTrailingComma: true })
    if (errors.length > 0) return undefined
    assertTree(value, text.length)
    return { value }
  } catch {
    return undefined // Nested too deeply to be more than a text.
  }
}
