import type { OpenApiDocument, Parameter, Schema } from '../../openapi/document'
import { follow } from '../../openapi/references/resolve-reference'
import { parameterExample } from './parameter-example'
import { resolveParameterSchema } from './parameter-schema'
import { type ParameterValues, parameterKey } from './saved-debug-request'
import { inlineSchema } from './schemas/inline-schema'
import type { Translate } from './translate'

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

/** What is wrong with the values of parameters, one line each. It never keeps a request from being sent. */
export async function parameterIssues(
  parameters: readonly Parameter[],
  values: ParameterValues,
  document: OpenApiDocument | undefined,
  check: Check,
  t: Translate,
): Promise<string[]> {
  const lines = parameters.map(async (written): Promise<string[]> => {
    const parameter = follow(written, document) as Parameter | undefined
    const { name, in: location = '', required } = parameter ?? {}
    if (!parameter || !name) return []
    const schema = inlineSchema(resolveParameterSchema(parameter, document), document)
    if (schema === undefined) return []

    const isPath = location === 'path'
    const entry = values[parameterKey(location, name)]
    if (entry?.enabled === false && !isPath) {
      return required ? [`${name}: ${t('debug.diagnostic.requiredDisabled')}`] : []
    }
    const value = entry?.value ?? parameterExample(parameter, document)
    if (value === undefined || value === null || value === '') {
      return required || isPath ? [`${name}: ${t('debug.diagnostic.required')}`] : []
    }
    // Only sending knows what stands behind a variable.
    if (typeof value === 'string' && /\{\{|\$\{/.test(value)) return []
    try {
      const failures = await check(schema, typedValue(value, schema))
      return failures.slice(0, mostOfOne).map(({ instancePath, keyword, params, message }) => {
        const key = told[keyword]
        return `${name}${instancePath}: ${key ? t(key, params) : message}`
      })
    } catch {
      return [`${name}: ${t('debug.diagnostic.schemaInvalid')}`]
    }
  })
  return (await Promise.all(lines)).flat()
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
