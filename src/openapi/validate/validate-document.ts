import { errorText } from '../../base/error-text'
import { isRecord, type JsonObject } from '../../base/record'
import { parseSpec } from '../parse-spec'
import { assertTree } from '../tree-limits'
import { detectVersion, type OpenApiVersion } from '../version'
import { versionAsWritten } from '../version-text'
import { cookieParameterIssues } from './cookie-parameters'
import { OpenApiErrorTexts, type ValidationIssue, withoutRepeats } from './issue'
import { pathParameterIssues } from './path-parameters'
import { referenceIssues } from './reference-issues'

export interface OpenApiValidationResult {
  valid: boolean
  errors: ValidationIssue[]
  version?: OpenApiVersion
  /** The document that was checked, with a text as `info.version`. */
  specification?: JsonObject
}

/** The full check of a document of any version, parsed or as text: its schema, its references, its parameters. */
export async function validateOpenApiDocument(input: unknown): Promise<OpenApiValidationResult> {
  let specification: JsonObject
  try {
    const document = typeof input === 'string' ? parseSpec(input).document : input
    if (!isRecord(document)) return refusal(OpenApiErrorTexts.EMPTY_OR_INVALID)
    if (document === input) assertTree(document)
    specification = withVersionText(document, input)
  } catch (error) {
    return refusal(errorText(error))
  }
  const version = detectVersion(specification)
  if (!version) return { ...refusal(OpenApiErrorTexts.OPENAPI_VERSION_NOT_SUPPORTED), specification }

  // The validator and the schemas are large: they load with the first check.
  const { schemaIssues } = await import('./schema-check')
  let errors = schemaIssues(specification, version)
  if (errors.length === 0) {
    errors = withoutRepeats([
      ...referenceIssues(specification),
      ...pathParameterIssues(specification),
      ...cookieParameterIssues(specification),
    ])
  }
  return { valid: errors.length === 0, errors, version, specification }
}

const refusal = (message: string): OpenApiValidationResult => ({ valid: false, errors: [{ message }] })

/** Many documents say `version: 1.0` and mean a text, or leave the version out. */
function withVersionText(document: JsonObject, input: unknown): JsonObject {
  const { info } = document
  if (!isRecord(info) || typeof info.version === 'string') return document
  const text = typeof input === 'string' ? input : ''
  const version = typeof info.version === 'number' ? versionAsWritten(info.version, text) : '0.1.0'
  return { ...document, info: { ...info, version } }
}
