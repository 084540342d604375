export interface FlowSign {
  sign: '{' | '}' | '[' | ']' | ',' | ':'
  offset: number
  /** Where what stands between this sign and the one before begins. */
  start: number
}

// No repeated choices: a long line would exhaust the stack.
const candidates = /"[^"\\]*(?:\\.[^"\\]*)*"?|'[^']*'?|(?<!\S)#[^\n]*|[{}[\],]|:(?=[\s,[\]{}]|$)/gs

/** The signs that give YAML in brackets its structure, without those in quotes and comments. */
export function* flowSigns(text: string, from = 0): Generator<FlowSign> {
  const pattern = new RegExp(candidates)
  pattern.lastIndex = from
  let start = from
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const [found] = match
    if (/^["']/.test(found)) {
      // An apostrophe within a word opens nothing.
      if (/\S/.test(text.slice(start, match.index))) pattern.lastIndex = match.index + 1
    } else if (!found.startsWith('#')) {
      yield { sign: found as FlowSign['sign'], offset: match.index, start }
      start = match.index + 1
    }
  }
}

/** An anchor or tag may stand before the bracket. */
export const opensFlow = (value: string): boolean => /^(?:[&!]\S*\s+)*[{[]/.test(value)

/** How many more brackets a line opens than it closes. */
export function bracketDepth(line: string): number {
  let depth = 0
  for (const { sign } of flowSigns(line)) {
    if (sign === '{' || sign === '[') depth++
    else if (sign === '}' || sign === ']') depth--
  }
  return depth
}
