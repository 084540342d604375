import Ajv, { type ErrorObject, type Options, type ValidateFunction } from 'ajv'
import Ajv2020 from 'ajv/dist/2020'
import AjvDraft04 from 'ajv-draft-04'
import addFormats from 'ajv-formats'
import { errorText } from '../../../base/error-text'
import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import { fragmentTo } from '../../../openapi/json-pointer'
import type { Finding } from '../diagnostics/diagnostic'
import { describeValidatorError } from '../diagnostics/validator-message'
import type { DocumentPath } from '../document-path'
import { type AlternativeChecks, explainUnions } from './explain-unions'
import { schemasAtPath } from './members'

const options: Options = {
  allErrors: true,
  verbose: true,
  strict: false,
  allowUnionTypes: true,
  logger: false,
  // 19.99 is a multiple of 0.01, though a computer's quotient of the two is none.
  multipleOfPrecision: 9,
}

/** Compiling a large schema takes far longer than a check. */
const compiled = new WeakMap<JsonObject, Compiled | { error: string }>()

interface Compiled {
  check: ValidateFunction
  alternatives: AlternativeChecks
}

function compile(schema: JsonObject): Compiled | { error: string } {
  // The draft chooses the validator; the keyword itself would only make it look for a meta-schema it may not have.
  const { $schema, ...rules } = schema
  const draft = /draft-0([4-7])/.exec(typeof $schema === 'string' ? $schema : '')?.[1]
  const Validator = draft === '4' ? AjvDraft04 : draft ? Ajv : Ajv2020
  try {
    const validator = new Validator(options)
    addFormats(validator)
    validator.addFormat('media-range', true)
    validator.addSchema(rules, 'editor')
    const check = validator.getSchema('editor')!
    const pointers = new Map(listsIn(rules, ''))
    const alternatives = (list: unknown[]) => {
      const checks = list.map((_, index) => validator.getSchema(`editor#${pointers.get(list)}/${index}`))
      return checks.every((each) => each !== undefined) ? checks : undefined
    }
    return { check, alternatives }
  } catch (error) {
    return { error: errorText(error) || 'The JSON Schema could not be compiled.' }
  }
}

/** Every list in a schema with its JSON Pointer. */
function* listsIn(value: unknown, pointer: string): Generator<[unknown, string]> {
  if (typeof value !== 'object' || value === null) return
  if (Array.isArray(value)) yield [value, pointer]
  for (const [key, member] of Object.entries(value)) yield* listsIn(member, pointer + fragmentTo([key]))
}

/** Keywords that only say that something inside does not fit. */
const summaries = new Set(['oneOf', 'anyOf', 'if', 'propertyNames'])

/**
 * An alternative that lacks something no longer vouches for the properties that are there, so the validator calls
 * them unexpected. What is missing has a finding of its own.
 */
function isDeclared(path: DocumentPath, schema: JsonObject): boolean {
  const around = schemasAtPath(schema, path.slice(0, -1))
  return around.some(({ properties }) => Object.hasOwn(recordOf(properties), path.at(-1)!))
}

export function validateAgainstSchema(
  value: unknown,
  schema: unknown,
  { maxSchemaErrors = 100, notation = 'json' }: { maxSchemaErrors?: number; notation?: 'json' | 'yaml' } = {},
): Finding[] {
  const finding: Omit<Finding, 'message'> = { path: [], severity: 'error', source: 'json-schema' }
  if (schema === false) return [{ ...finding, message: 'The schema does not allow any value.' }]
  if (!isRecord(schema)) return []

  const ready = compiled.get(schema) ?? compile(schema)
  compiled.set(schema, ready)
  if ('error' in ready) {
    return [
      {
        ...finding,
        message: `The JSON Schema could not be compiled: ${ready.error}`,
        severity: 'warning',
        fix: 'Check the schema supplied to the editor.',
      },
    ]
  }

  const { check, alternatives } = ready
  let errors: ErrorObject[]
  try {
    errors = check(value) ? [] : explainUnions(check.errors!, alternatives)
  } catch (error) {
    return [{ ...finding, message: errorText(error) || 'Schema validation failed.' }]
  }
  // The check is kept: it must not hold on to the last document through its errors.
  check.errors = null

  const explained = new Set(
    errors.filter(({ keyword }) => !summaries.has(keyword)).map(({ instancePath }) => instancePath),
  )
  const isExplained = ({ keyword, instancePath }: ErrorObject) =>
    explained.has(instancePath) ||
    // What an "if" asks for is reported by itself, also further inside.
    (keyword === 'if' && [...explained].some((path) => path.startsWith(`${instancePath}/`)))
  const incomplete = new Set(
    errors.filter(({ keyword }) => keyword === 'required').map(({ instancePath }) => instancePath),
  )
  const findings = new Map<string, Finding>()
  for (const error of errors.slice(0, maxSchemaErrors)) {
    if (summaries.has(error.keyword) && isExplained(error)) continue
    const description = describeValidatorError(error, value, notation)
    const isUnvouched = error.keyword === 'unevaluatedProperties' && incomplete.has(error.instancePath)
    if (isUnvouched && isDeclared(description.path, schema)) continue
    const key = JSON.stringify([description.path, description.message])
    const isMissing = error.keyword === 'required' || error.data === null
    if (!findings.has(key)) findings.set(key, { ...finding, ...description, isMissing })
  }
  return [...findings.values()]
}
