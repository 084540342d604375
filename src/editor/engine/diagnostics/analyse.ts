import { errorText } from '../../../base/error-text'
import { fillJsonBraces } from '../../../base/names-in-braces'
import { recordOf } from '../../../base/record'
import { parseYaml as readYaml } from '../../../openapi/parse-spec'
import { type DocumentPath, displayPath } from '../document-path'
import { type EditorMode, maxAnalysedLength, notationOf } from '../editor-mode'
import { JsonDocumentModel, nodeWithin } from '../json-document-model'
import { entryFinder, locate } from '../locate'
import { fixEdits } from '../quick-fixes'
import { validateAgainstSchema } from '../schema/check'
import type { JsonSchema } from '../schema/json-schema'
import { TextLines } from '../text-lines'
import type { Position, TextRange } from '../text-range'
import { load } from '../yaml/read'
import { documentSchema } from '../yaml/tag-types'
import { YamlError } from '../yaml/yaml-error'
import type { EditorDiagnostic, Finding } from './diagnostic'
import { diagnosticRange } from './diagnostic-range'
import { lintMappingColons } from './lint-mapping-colons'
import { lintReferences } from './lint-references'
import { explainJsonError, explainMergeMarkers, explainYamlError, type SyntaxFault } from './syntax-error'

export interface AnalyseRequest {
  text: string
  mode: EditorMode
  schema?: JsonSchema
  /** 'syntax' leaves the schema out. */
  check: 'schema' | 'syntax'
}

export type AnalysisStatus = 'Checked' | 'Syntax checked' | 'Language diagnostics' | 'Validation unavailable'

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
  const warnings = notation === 'yaml' ? lintWarnings(text) : []
  const filled = mode === 'json' ? withValues(text) : text
  const parsed = notation === 'json' ? parseJson(filled, mode) : parseYaml(text)
  if ('offset' in parsed) {
    const { message, offset } = explainMergeMarkers(text) ?? parsed
    const range = oneColumn(new TextLines(text).positionAt(offset))
    return {
      status: 'Checked',
      diagnostics: [{ ...range, message, severity: 'error', source: notation, path: [] }, ...warnings],
    }
  }
  // What the variables will hold is for the API to judge.
  if (check === 'syntax' || schema === undefined || filled !== text)
    return { status: 'Syntax checked', diagnostics: warnings }
  try {
    const found = validateAgainstSchema(parsed.value, schema, { notation })
    // A model of a long text takes more time and memory than all else together.
    const find = isLarge ? entryFinder(text) : undefined
    const ranges = find && locateNearest(text, found, find)
    const nodeAt = (path: DocumentPath) => {
      if (!find) return JsonDocumentModel.of(text).findNode(path)
      const { value, end } = find(path.map(String)) ?? { value: 0, end: text.length }
      return end - value > maxAnalysedLength ? undefined : nodeWithin(text, value, end)
    }
    const findings = found.map(
      ({ path, ...finding }, index): EditorDiagnostic => ({
        ...finding,
        ...(ranges?.[index] ?? diagnosticRange(path, text, notation)),
        path: displayPath(path),
        semanticPath: path,
        edits:
          notation === 'json' && finding.action
            ? fixEdits({ ...finding, path }, text, nodeAt(path), schema)
            : undefined,
      }),
    )
    // An unquoted reference, say, explains all that is missing on its line.
    const isExplained = ({ line }: TextRange) => warnings.some((warning) => warning.line === line)
    return { status: 'Checked', diagnostics: [...findings.filter((each) => !isExplained(each)), ...warnings] }
  } catch {
    return { status: 'Validation unavailable', diagnostics: [] }
  }
}

/** Where each finding stands, or what holds it; nothing for those about the whole document. */
function locateNearest(
  text: string,
  findings: Finding[],
  find: ReturnType<typeof entryFinder>,
): (TextRange | undefined)[] {
  const places = findings.flatMap(({ path }, finding) =>
    path.map((_, above) => ({ finding, keys: path.slice(0, path.length - above).map(String) })),
  )
  const ranges = locate({ text, paths: places.map(({ keys }) => keys) }, find)
  return findings.map(
    (_, index) => ranges.find((range, at) => range && places[at]!.finding === index) ?? undefined,
  )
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

/** Whether the text can be read, the reader says that all other tools use; ours knows best what is wrong and where. */
function parseYaml(text: string): Parsed {
  try {
    return { value: readYaml(text) ?? null }
  } catch (error) {
    return explainedByOurs(text) ?? explainedByTheirs(text, error)
  }
}

function explainedByOurs(text: string): SyntaxFault | undefined {
  try {
    load(text, { schema: documentSchema })
    return undefined
  } catch (error) {
    return error instanceof YamlError
      ? explainYamlError(error, text)
      : { message: errorText(error), offset: 0 }
  }
}

function explainedByTheirs(text: string, error: unknown): SyntaxFault {
  const { reason, mark } = recordOf((error as Error).cause)
  const offset = Number(recordOf(mark).position ?? 0)
  return typeof reason === 'string'
    ? explainYamlError(new YamlError(reason, text, offset), text)
    : { message: errorText(error), offset }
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
