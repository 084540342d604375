import type { ValidateFunction } from 'ajv'
import Ajv2020 from 'ajv/dist/2020'
import addFormats from 'ajv-formats'
import type { JsonObject } from '../../base/record'
import { pointerTo } from '../json-pointer'
import { type ReferenceContext, referenceContext } from '../references/context'
import { errorMessage } from './error-message'
import type { ValidationIssue } from './issue'

const schema = { $ref: '#/$defs/schema' }
const text = { type: 'string' }
const names = { type: 'array', items: text }
const typeName = { enum: ['array', 'boolean', 'integer', 'null', 'number', 'object', 'string'] }

const all = (form: JsonObject, members: string): Record<string, JsonObject> =>
  Object.fromEntries(members.split(' ').map((name) => [name, form]))

/** What JSON Schema says of a schema. Members that nobody knows are allowed. */
const schemaObject: JsonObject = {
  type: ['object', 'boolean'],
  properties: {
    // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
    type: { if: { type: 'array' }, then: { items: typeName, minItems: 1 }, else: typeName },
    ...all(text, '$ref format title description'),
    ...all({ type: 'array' }, 'enum examples'),
    ...all({ type: 'number' }, 'maximum minimum exclusiveMaximum exclusiveMinimum'),
    multipleOf: { type: 'number', exclusiveMinimum: 0 },
    ...all(
      { type: 'integer', minimum: 0 },
      'maxLength minLength maxItems minItems maxContains minContains maxProperties minProperties',
    ),
    pattern: { type: 'string', format: 'regex' },
    ...all({ type: 'boolean' }, 'uniqueItems deprecated readOnly writeOnly'),
    required: names,
    dependentRequired: { type: 'object', additionalProperties: names },
    ...all({ type: 'array', items: schema, minItems: 1 }, 'allOf anyOf oneOf prefixItems'),
    ...all(
      { type: 'object', additionalProperties: schema },
      '$defs properties patternProperties dependentSchemas',
    ),
    ...all(schema, 'items contains unevaluatedItems additionalProperties unevaluatedProperties'),
    ...all(schema, 'propertyNames not if then else contentSchema'),
  },
}

let check: ValidateFunction | undefined

function compileCheck(): ValidateFunction {
  const ajv = new Ajv2020({ strict: false, allErrors: true })
  addFormats(ajv)
  return ajv.compile({ ...schema, $defs: { schema: schemaObject } })
}

/**
 * What is wrong in the schemas of a document. Since OpenAPI 3.1 the published schema takes any object for one:
 * "type: interger" is as good to it as "type: integer".
 */
export function schemaObjectIssues(document: JsonObject): ValidationIssue[] {
  check ??= compileCheck()
  const issues: ValidationIssue[] = []
  for (const { value, keys } of schemasIn(document, 'document', [])) {
    if (check(value)) continue
    // "if" only says that what follows from it is the reason.
    for (const error of check.errors!.filter(({ keyword }) => keyword !== 'if')) {
      const allowed = error.params.allowedValues?.join(', ')
      issues.push({
        path: pointerTo(keys) + error.instancePath,
        message: `${errorMessage(error, value)}${allowed ? `: ${allowed}` : ''}`,
      })
    }
  }
  return issues
}

/** The outermost ones: the others are checked with them. */
function* schemasIn(
  value: unknown,
  context: ReferenceContext,
  keys: string[],
): Generator<{ value: unknown; keys: string[] }> {
  if (context === 'schema') return yield { value, keys }
  if (context === 'literal' || typeof value !== 'object' || value === null) return
  for (const [key, member] of Object.entries(value))
    yield* schemasIn(member, referenceContext(context, key, member), [...keys, key])
}
