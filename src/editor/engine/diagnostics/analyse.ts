import type { EditorMode } from '../editor-mode'
import type { JsonSchema } from '../schema/json-schema'
import type { EditorDiagnostic } from './diagnostic'

export interface AnalyseRequest {
  text: string
  mode: EditorMode
  schema?: JsonSchema
  /** 'syntax' leaves the schema out. */
  check: 'schema' | 'syntax'
}

export type AnalysisStatus =
  | 'Checked'
  | 'Syntax checked'
  | 'Language diagnostics'
  | 'Validation paused: large document'
  | 'Validation unavailable'

export interface Analysis {
  status: AnalysisStatus
  diagnostics: EditorDiagnostic[]
}

/** One pass of the editor's diagnostics. */
export function analyse(_request: AnalyseRequest): Analysis {
  throw new Error('Under construction')
}
