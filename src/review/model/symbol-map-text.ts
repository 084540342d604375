import type { SymbolMap } from './records'

interface SymbolMapTextOptions {
  budgetChars?: number
  /** Stand first, so that they are the last to be left out. */
  focusPaths?: readonly string[]
  /** Without it, all files. */
  scopePaths?: readonly string[]
}

/** What the files of a project define, for a model; `truncated` counts the files that found no room. */
export function symbolMapText(
  symbolMap: SymbolMap,
  { budgetChars = 6000, focusPaths = [], scopePaths }: SymbolMapTextOptions = {},
): { text: string; truncated: number } {
  const focus = new Set(focusPaths)
  const paths = (scopePaths ?? Object.keys(symbolMap.files))
    .filter((path) => symbolMap.files[path])
    .toSorted((a, b) => Number(focus.has(b)) - Number(focus.has(a)) || a.localeCompare(b))
  const taken: string[] = []
  let used = 0
  let truncated = 0
  for (const path of paths) {
    const lines = symbolMap.files[path]!.symbols.map(({ name, signature }) => `  - ${signature ?? name}`)
    const block = [`# ${path}`, ...lines].join('\n')
    if (used + block.length + 1 > budgetChars) truncated++
    else {
      taken.push(block)
      used += block.length + 1
    }
  }
  return { text: taken.join('\n'), truncated }
}
