/** A part of a document in a file of its own: what the file holds, or each entry of it. */
export interface DocumentPart {
  /** As the published schema calls it. */
  kind: string
  isMap?: true
}

const ofDocument = /^(?:openapi|swagger|info|paths|definitions|webhooks|servers|tags)$/
const ofComponents =
  /^(?:schemas|responses|parameters|examples|requestBodies|headers|securitySchemes|links|callbacks|pathItems)$/

/**
 * What a file holds that a document refers to, by its keys. Undefined for a document, and for one that is about to be
 * written; null for what may be anything, such as an example.
 */
export function partOfDocument(text: string): DocumentPart | null | undefined {
  const lines = text.split(/\r?\n/).filter((line) => /^[ \t]*["'$\w/]/.test(line))
  const outer = keysAt(lines, indentOf(lines[0]))
  if (outer.length === 0 || outer.some((key) => ofDocument.test(key))) return undefined
  if (outer.every((key) => key === 'components')) return { kind: 'components', isMap: true }
  if (outer.every((key) => ofComponents.test(key))) return { kind: 'components' }
  const kind = kindOf(outer)
  if (kind) return { kind }
  const entry = lines.slice(1)
  const end = entry.findIndex((line) => indentOf(line).length <= indentOf(lines[0]).length)
  const inner = kindOf(keysAt(end < 0 ? entry : entry.slice(0, end), indentOf(entry[0])))
  return inner ? { kind: inner, isMap: true } : null
}

const indentOf = (line = ''): string => /^[ \t]*/.exec(line)![0]

const keysAt = (lines: readonly string[], indent: string): string[] =>
  lines.flatMap((line) => {
    const [, key] = /^["']?([$\w/{}.-]+)["']?[ \t]*:/.exec(line.slice(indent.length)) ?? []
    return key !== undefined && indentOf(line) === indent ? [key] : []
  })

function kindOf(keys: readonly string[]): string | undefined {
  const has = (...names: string[]) => names.some((name) => keys.includes(name))
  if (has('get', 'put', 'post', 'delete', 'patch', 'head', 'options')) return 'path-item'
  if (has('operationId', 'responses')) return 'operation'
  if (has('scheme', 'flows', 'openIdConnectUrl') || (has('in') && has('type'))) return 'security-scheme'
  if (has('in') && has('name')) return 'parameter'
  if (has('$schema', 'type', 'properties', 'allOf', 'anyOf', 'oneOf', 'enum', 'items')) return 'schema'
  if (has('content')) return has('required') ? 'request-body' : 'response'
  return undefined
}
