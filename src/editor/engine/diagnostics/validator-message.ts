import type { ErrorObject } from 'ajv'
import { pointerKeys } from '../../../openapi/json-pointer'
import { type DocumentPath, pathText } from '../document-path'
import type { Finding } from './diagnostic'

type Description = Pick<Finding, 'path' | 'message' | 'fix' | 'action'>

/** What one error of the schema validator says about `value`, in words for the person who wrote it. */
export function describeValidatorError(
  { keyword, instancePath, params, message, propertyName }: ErrorObject,
  value: unknown,
): Description {
  const path = semanticPath(instancePath, value)
  if (propertyName !== undefined) return describeName(propertyName, keyword, params.pattern, path)
  const place = pathText(path)
  switch (keyword) {
    case 'required': {
      const property: string = params.missingProperty
      return {
        path,
        message: `Missing required property "${property}".`,
        fix: `Add "${property}" to ${place}.`,
        action: { kind: 'add-required', property },
      }
    }
    case 'additionalProperties':
    case 'unevaluatedProperties': {
      const property: string = params.additionalProperty ?? params.unevaluatedProperty
      return {
        path: [...path, property],
        message: `Property "${property}" is not allowed here.`,
        fix: `Remove "${property}" or rename it to a property declared by the schema.`,
      }
    }
    case 'enum': {
      const allowed: unknown[] = params.allowedValues ?? []
      return {
        path,
        message: `Value must be one of: ${allowed.map((each) => JSON.stringify(each)).join(', ')}.`,
        fix: 'Replace the value with one of the allowed values.',
      }
    }
    case 'const':
      return {
        path,
        message: `Value must be exactly ${JSON.stringify(params.allowedValue)}.`,
        fix: 'Replace the value with the required constant.',
      }
    case 'type': {
      const type = [params.type].flat().join(' or ')
      return { path, message: `Value must be of type ${type}.`, ...typeAdvice(type, place) }
    }
    case 'format':
      return {
        path,
        message: `Value must match format "${params.format}".`,
        fix: `Use a valid ${params.format} value.`,
      }
    case 'pattern':
      return {
        path,
        message: `Value must match pattern ${params.pattern}.`,
        fix: 'Adjust the value so that it matches the required pattern.',
      }
    default:
      return { path, message: message ? sentence(message) : `Schema violation (${keyword}).` }
  }
}

/** What is wrong with a key itself. */
const describeName = (
  name: string,
  keyword: string,
  pattern: string | undefined,
  container: DocumentPath,
): Description => ({
  path: [...container, name],
  message: `The name "${name}" is not allowed here.`,
  fix: keyword === 'pattern' ? `Choose a name that matches ${pattern}.` : 'Choose another name.',
})

function typeAdvice(type: string, place: string): Pick<Description, 'fix' | 'action'> {
  switch (type) {
    case 'array':
      return { fix: `Write ${place} as a JSON array ([...]).`, action: { kind: 'replace-null', type } }
    case 'object':
      return { fix: `Write ${place} as a JSON object ({...}).`, action: { kind: 'replace-null', type } }
    default:
      return { fix: `Change the value of ${place} to ${/^[aio]/.test(type) ? 'an' : 'a'} ${type}.` }
  }
}

const sentence = (text: string) => text[0]!.toUpperCase() + text.slice(1) + (text.endsWith('.') ? '' : '.')

/** Tells list positions from keys that look like numbers by walking the value. */
function semanticPath(pointer: string, value: unknown): DocumentPath {
  let current = value
  return pointerKeys(pointer).map((key) => {
    const isPosition = Array.isArray(current) && /^(?:0|[1-9]\d*)$/.test(key)
    const isObject = typeof current === 'object' && current !== null
    current = isObject && Object.hasOwn(current as object, key) ? (current as never)[key] : undefined
    return isPosition ? Number(key) : key
  })
}
