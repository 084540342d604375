import { hasBraces } from '../../base/names-in-braces'
import type { OpenApiDocument, Parameter, Schema } from '../../openapi/document'
import { follow } from '../../openapi/references/resolve-reference'
import { parameterExample } from './parameter-example'
import { resolveParameterSchema } from './parameter-schema'
import { type ParameterValues, parameterKeys } from './saved-debug-request'
import { inlineSchema } from './schemas/inline-schema'
import { isSent } from './sent-parameter'
import type { Translate } from './translate'
import { valueText } from './value-text'

/** What the schema validator says. */
export interface SchemaFailure {
  /** Empty at the value's root, else "/" and the path. */
  instancePath: string
  keyword: string
  params: Record<string, unknown>
  message: string
}

type Check = (schema: Schema, value: unknown) => Promise<SchemaFailure[]>

/** What values mostly fail at; the rest is told in the validator's words. */
const told: Record<string, string> = {
  type: 'debug.diagnostic.type',
  enum: 'debug.diagnostic.enum',
  format: 'debug.diagnostic.format',
  pattern: 'debug.diagnostic.pattern',
  minimum: 'debug.diagnostic.limit',
  maximum: 'debug.diagnostic.limit',
}

const mostOfOne = 3

/** One line about a value, and the key under which the value stands. */
export interface ParameterIssue {
  key: string
  line: string
}

/** What is wrong with the values of parameters. It never keeps a request from being sent. */
export async function parameterIssues(
  parameters: readonly Parameter[],
  values: ParameterValues,
  document: OpenApiDocument | undefined,
  check: Check,
  t: Translate,
): Promise<ParameterIssue[]> {
  const keys = parameterKeys(parameters)
  const linesOf = async (written: Parameter, key: string): Promise<string[]> => {
    const parameter = follow(written, document) as Parameter | undefined
    const { name, in: location = '', required } = parameter ?? {}
    if (!parameter || !name) return []
    const schema = inlineSchema(resolveParameterSchema(parameter, document), document)
    if (schema === undefined) return []

    const isPath = location === 'path'
    const entry = values[key]
    if (!isSent(parameter, entry)) {
      return required ? [`${name}: ${t('debug.diagnostic.requiredDisabled')}`] : []
    }
    const value = entry?.value ?? parameterExample(parameter, document)
    if (value === undefined || value === null || value === '') {
      return required || isPath ? [`${name}: ${t('debug.diagnostic.required')}`] : []
    }
    // Only sending knows what stands behind a variable.
    if (typeof value === 'string' && (hasBraces(value) || value.includes('${'))) return []
    try {
      const failures = await check(schema, typedValue(value, schema))
      return failures.slice(0, mostOfOne).map(({ instancePath, keyword, params, message }) => {
        const text = told[keyword]
        return `${name}${instancePath}: ${text ? t(text, { ...params, allowed: allowedBy(params) }) : message}`
      })
    } catch {
      return [`${name}: ${t('debug.diagnostic.schemaInvalid')}`]
    }
  }
  const issues = parameters.map(async (parameter, place) => {
    const key = keys[place]!
    return (await linesOf(parameter, key)).map((line) => ({ key, line }))
  })
  return (await Promise.all(issues)).flat()
}

const mostAllowed = 12

/** The values of an enum as a sentence names them. */
function allowedBy({ allowedValues }: SchemaFailure['params']): string {
  const values = Array.isArray(allowedValues) ? allowedValues : []
  return values.slice(0, mostAllowed).map(valueText).join(', ') + (values.length > mostAllowed ? ', …' : '')
}

/** What was typed is text, and may stand for a number or a list. */
function typedValue(value: unknown, schema: Schema): unknown {
  if (typeof value !== 'string' || (typeof schema === 'object' && schema.type === 'string')) return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}
