import { groupBy } from '../../openapi/import/group-by'
import { importResolver } from '../model/import-graph'
import { splitLines } from '../model/lines'
import type { ProjectSnapshot, SymbolFileEntry, SymbolReference } from '../model/records'
import { fileOf } from '../model/related-code'

/** The definition that a name in the code means. */
export interface SymbolTarget {
  name: string
  path: string
  /** Its first one. */
  line: number
  content: string
}

export interface SymbolLink {
  /** Characters of its line before it. */
  column: number
  target: SymbolTarget
}

const mostLines = 40

const byLine = new WeakMap<SymbolFileEntry, Map<number, SymbolReference[]>>()

function referencesIn(entry: SymbolFileEntry): Map<number, SymbolReference[]> {
  let lines = byLine.get(entry)
  if (!lines) {
    lines = groupBy(entry.references, ({ line }) => line)
    byLine.set(entry, lines)
  }
  return lines
}

/** The names of a line that lead to exactly one definition. */
export function linksOfLine(
  snapshot: ProjectSnapshot,
  path: string,
  line: number,
  text: string,
): SymbolLink[] {
  const entry = snapshot.symbolMap.files[path]
  if (!entry) return []
  return (referencesIn(entry).get(line) ?? []).flatMap(({ name, column }) => {
    // The text on view may be older than what was read of it.
    if (!text.startsWith(name, column)) return []
    const target = resolveSymbolTarget(snapshot, path, name)
    return target ? [{ column, target }] : []
  })
}

function resolveSymbolTarget(
  snapshot: ProjectSnapshot,
  from: string,
  name: string,
): SymbolTarget | undefined {
  const { files } = snapshot.symbolMap
  const binding = files[from]?.bindings.find(({ local }) => local === name)
  if (binding?.imported === '*') return undefined
  const path = binding ? importResolver(snapshot.symbolMap)(binding.specifier, from) : from
  if (path === undefined) return undefined
  const wanted = binding?.imported ?? name
  const [symbol, another] = (files[path]?.symbols ?? []).filter((one) => one.name === wanted)
  const file = fileOf(snapshot, path)
  if (!symbol || another || !file) return undefined
  const { line, endLine = line } = symbol
  const content = splitLines(file.content).slice(line - 1, Math.min(endLine, line - 1 + mostLines))
  return { name, path, line, content: content.join('\n') }
}
