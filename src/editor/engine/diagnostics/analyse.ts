import { errorText } from '../../../base/error-text'
import { fillJsonBraces } from '../../../base/names-in-braces'
import { parseYaml as parseQuickly } from '../../../openapi/parse-spec'
import { displayPath } from '../document-path'
import { type EditorMode, maxAnalysedLength, notationOf } from '../editor-mode'
import { JsonDocumentModel } from '../json-document-model'
import { fixEdits } from '../quick-fixes'
import { validateAgainstSchema } from '../schema/check'
import type { JsonSchema } from '../schema/json-schema'
import { TextLines } from '../text-lines'
import type { Position, TextRange } from '../text-range'
import { load } from '../yaml/read'
import { documentSchema } from '../yaml/tag-types'
import { YamlError } from '../yaml/yaml-error'
import type { EditorDiagnostic } from './diagnostic'
import { diagnosticRange } from './diagnostic-range'
import { lintMappingColons } from './lint-mapping-colons'
import { lintReferences } from './lint-references'
import { explainJsonError, explainYamlError, type SyntaxFault } from './syntax-error'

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
export function analyse({ text, mode, schema, check }: AnalyseRequest): Analysis {
  if (mode === 'javascript') return { status: 'Language diagnostics', diagnostics: [] }
  const notation = notationOf(text, mode)
  // A body that nobody has begun to write is no mistake.
  if (notation === 'json' && !/\S/.test(text)) return { status: 'Syntax checked', diagnostics: [] }
  const isLarge = text.length > maxAnalysedLength
  const warnings = notation === 'yaml' && !isLarge ? lintWarnings(text) : []
  const filled = mode === 'json' ? withValues(text) : text
  const parsed =
    notation === 'json' ? parseJson(filled, mode) : isLarge ? parseLargeYaml(text) : parseYaml(text)
  if ('offset' in parsed) {
    const { message, offset } = parsed
    const range = oneColumn(new TextLines(text).positionAt(offset))
    return {
      status: 'Checked',
      diagnostics: [{ ...range, message, severity: 'error', source: notation, path: [] }, ...warnings],
    }
  }
  if (isLarge) return { status: 'Validation paused: large document', diagnostics: [] }
  // What the variables will hold is for the API to judge.
  if (check === 'syntax' || schema === undefined || filled !== text)
    return { status: 'Syntax checked', diagnostics: warnings }
  try {
    const findings = validateAgainstSchema(parsed.value, schema, { notation }).map(
      ({ path, ...finding }): EditorDiagnostic => ({
        ...finding,
        ...diagnosticRange(path, text, notation),
        path: displayPath(path),
        semanticPath: path,
        edits:
          notation === 'json'
            ? fixEdits({ ...finding, path }, JsonDocumentModel.of(text), schema)
            : undefined,
      }),
    )
    return { status: 'Checked', diagnostics: [...findings, ...warnings] }
  } catch {
    return { status: 'Validation unavailable', diagnostics: [] }
  }
}

type Parsed = { value: unknown } | SyntaxFault

/** The text with a number of the same length for each {{variable}} that stands for a value; those in quotes stay. */
const withValues = (text: string): string =>
  fillJsonBraces(
    text,
    () => undefined,
    (_, written) => '0'.padEnd(written.length),
  )

function parseJson(text: string, mode: EditorMode): Parsed {
  try {
    return { value: JSON.parse(text) }
  } catch (error) {
    // In the YAML editor a text in brackets may also be YAML.
    const yaml = mode === 'yaml' ? parseYaml(text) : undefined
    return yaml && 'value' in yaml ? yaml : explainJsonError(text, errorText(error))
  }
}

function parseYaml(text: string): Parsed {
  try {
    return { value: load(text, { schema: documentSchema }) }
  } catch (error) {
    return error instanceof YamlError
      ? explainYamlError(error, text)
      : { message: errorText(error), offset: 0 }
  }
}

/** Our reader knows best what is wrong and where, the other is several times as fast. */
function parseLargeYaml(text: string): Parsed {
  try {
    return { value: parseQuickly(text) }
  } catch {
    return parseYaml(text)
  }
}

const lintWarnings = (text: string): EditorDiagnostic[] =>
  [...lintMappingColons(text), ...lintReferences(text)].map(({ line, column, message, fix }) => ({
    ...oneColumn({ line, column }),
    message,
    fix,
    severity: 'warning',
    source: 'yaml',
    path: [],
  }))

const oneColumn = ({ line, column }: Position): TextRange => ({
  line,
  column,
  endLine: line,
  endColumn: column + 1,
})
