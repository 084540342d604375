import { type ParseError, parse } from 'jsonc-parser'
import { fillJsonBraces } from '../../base/names-in-braces'
import { assertTree } from '../tree-limits'

interface LooseJson {
  value: unknown
  /** Tells the variables that stand without quotes, in the place of any value, from those within a text. */
  holdsPlace: (text: string) => boolean
  hasPlaces: boolean
}

/** JSON as people type it: with comments, a comma too many, and variables where a value belongs. */
export function readLooseJson(text: string): LooseJson | undefined {
  if (!/^\s*(?:[[{"\d-]|\/[/*]|true|false|null)/.test(text)) return undefined
  const errors: ParseError[] = []
  const bare = new Set<string>()
  const quoted = fillJsonBraces(
    text,
    () => undefined,
    (_, written) => {
      bare.add(written)
      return JSON.stringify(written)
    },
  )
  try {
    const value: unknown = parse(quoted, errors, { allowTrailingComma: true })
    if (errors.length > 0) return undefined
    assertTree(value, text.length)
    return { value, holdsPlace: (part) => bare.has(part), hasPlaces: bare.size > 0 }
  } catch {
    return undefined // Nested too deeply to be more than a text.
  }
}
