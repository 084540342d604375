/** A place in a document's value: keys as text, list positions as numbers; empty for the document itself. */
export type DocumentPath = (string | number)[]

export const displayPath = (path: DocumentPath): string[] =>
  path.map((segment) => (typeof segment === 'number' ? `[${segment}]` : segment))

export const pathText = (path: DocumentPath): string =>
  path.length === 0 ? 'the document root' : displayPath(path).join('.')
