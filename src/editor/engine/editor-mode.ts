/** What the schema editor edits; the value is also the code editor's language. */
export type EditorMode = 'json' | 'yaml' | 'javascript'

/** Longer texts get no diagnostics and no suggestions. */
export const maxAnalysedLength = 512_000

/** The YAML editor also shows JSON documents, and they stay JSON. */
export const notationOf = (text: string, mode: 'json' | 'yaml'): 'json' | 'yaml' =>
  mode === 'json' || /^\s*[{[]/.test(text) ? 'json' : 'yaml'
