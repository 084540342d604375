/** What the schema editor edits; the value is also the code editor's language. */
export type EditorMode = 'json' | 'yaml' | 'javascript'

/** What would read a longer text as a whole while somebody types waits for a pause, or makes do with a part of it. */
export const maxAnalysedLength = 512_000

/** The YAML editor also shows JSON documents, and they stay JSON. */
export const notationOf = (text: string, mode: 'json' | 'yaml'): 'json' | 'yaml' =>
  mode === 'json' || /^\s*[{[]/.test(text) ? 'json' : 'yaml'
