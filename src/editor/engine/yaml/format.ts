/** Lays a document out afresh without changing its value, comments or spellings. JSON stays JSON. */
export function formatYaml(_text: string): string {
  throw new Error('Under construction')
}
