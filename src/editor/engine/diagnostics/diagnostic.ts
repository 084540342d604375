import type { DocumentPath } from '../document-path'
import type { TextEdit, TextRange } from '../text-range'

export type FixAction =
  { kind: 'add-required'; property: string } | { kind: 'replace-null'; type: 'object' | 'array' }

/** What a check has to say about a place in the document's value, before it has a place in the text. */
export interface Finding {
  message: string
  path: DocumentPath
  severity: 'error' | 'warning'
  source: 'json-schema'
  /** One line of advice. */
  fix?: string
  action?: FixAction
  /** A member or a value that may just not have been written yet. */
  isMissing?: boolean
}

export interface EditorDiagnostic extends TextRange {
  message: string
  severity: 'error' | 'warning'
  source: 'json' | 'yaml' | 'json-schema'
  /** As shown to people: keys as they are, list positions in square brackets. */
  path: string[]
  /** Set for schema findings only. */
  semanticPath?: DocumentPath
  fix?: string
  action?: FixAction
  isMissing?: boolean
  /** What the Fix button does to exactly the analysed text; absent when there is no safe fix. */
  edits?: TextEdit[]
}
