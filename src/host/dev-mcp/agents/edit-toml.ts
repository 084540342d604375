import { type AST, getStaticTOMLValue, parseTOML } from 'toml-eslint-parser'

/** The content of a TOML text. Fails for one that is broken. */
export const readToml = (text: string): unknown => getStaticTOMLValue(parseTOML(text))

/** Replaces the table at the keys by another one, or takes it away. All else stays, character for character. */
export function editToml(text: string, keys: readonly string[], table: string | undefined): string {
  const eol = text.includes('\r\n') ? '\r\n' : '\n'
  let left = text
  for (const [start, end] of placesOf(parseTOML(text), keys).reverse()) {
    const lineStart = text.lastIndexOf('\n', start - 1) + 1
    const lineEnd = text.indexOf('\n', end)
    left = left.slice(0, lineStart) + (lineEnd < 0 ? '' : left.slice(lineEnd + 1))
  }
  // The blank line that held the table apart goes with it.
  if (table === undefined) return left === text ? text : left.replace(/(\r?\n)\r?\n$/, '$1')
  const above = left.trim() ? `${left.replace(/\r?\n$/, '')}${eol}${eol}` : left
  return `${above}${table.replaceAll('\n', eol)}${eol}`
}

/** Where something stands below the keys: tables, inner tables, and single members in tables further up. */
function placesOf({ body: [root] }: AST.TOMLProgram, keys: readonly string[]): [number, number][] {
  const isBelow = (path: readonly (string | number)[]) => keys.every((key, index) => path[index] === key)
  const inTable = (members: readonly AST.TOMLNode[], path: readonly (string | number)[]) =>
    members.flatMap((member): [number, number][] =>
      member.type === 'TOMLKeyValue' && isBelow([...path, ...getStaticTOMLValue(member.key)])
        ? [member.range]
        : [],
    )
  return root.body.flatMap((node): [number, number][] => {
    if (node.type === 'TOMLKeyValue') return inTable([node], [])
    return isBelow(node.resolvedKey) ? [node.range] : inTable(node.body, node.resolvedKey)
  })
}
