/*
 * Rewords one Ajv error as a message with a path and, where possible, advice and an action. The
 * error's pointer is first turned into a path by walking the value, then the keyword picks the
 * wording. The notation decides how allowed values are written and how lists and objects are
 * described. Keywords without a case of their own end in the size messages or in the validator's
 * own text.
 */
import type { ErrorObject } from 'ajv'
import { recordOf, textOf } from '../../../base/record'
import { pointerKeys, valueAt } from '../../../openapi/json-pointer'
import { type DocumentPath, pathText } from '../document-path'
import type { Finding } from './diagnostic'

type Description = Pick<Finding, 'path' | 'message' | 'fix' | 'action'>

/** What one error of the schema validator says about `value`, in words for the person who wrote it in that notation. */
export function describeValidatorError(
  { keyword, instancePath, params, message, propertyName }: ErrorObject,
  value: unknown,
  notation: 'json' | 'yaml',
): Description {
  // In YAML a simple word appears bare, as in query, while JSON shows "query"; a YAML text with
  // other characters keeps its quotes too.
  const written = (each: unknown) =>
    notation === 'yaml' && isPlain(each) ? String(each) : JSON.stringify(each)
  const path = semanticPath(instancePath, value)
  // Must come before the switch: here the keyword judges a key's name, so a failed pattern would
  // otherwise be reported about the value of the object that holds it.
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
      // Which of the two is filled depends on the keyword. The name is added to the path so that
      // the finding points at the unwanted key and not at its object.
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
        message: `Value must be one of: ${allowed.map(written).join(', ')}.`,
        fix: 'Replace the value with one of the allowed values.',
      }
    }
    case 'const':
      return {
        path,
        message: `Value must be exactly ${written(params.allowedValue)}.`,
        fix: 'Replace the value with the required constant.',
      }
    case 'type': {
      // The type may be one name or a list of them; ['string', 'null'] becomes "string or null".
      const type = [params.type].flat().join(' or ')
      return { path, message: `Value must be of type ${type}.`, ...typeAdvice(type, place, notation) }
    }
    case 'format':
      return {
        path,
        message: `Value must match format "${params.format}".`,
        fix: `Use a valid ${params.format} value.`,
      }
    case 'pattern':
      // Only the version field at the root is meant; its pattern would tell the reader less than a
      // list of versions.
      if (path.join() === 'openapi') {
        return {
          path,
          message: `There is no OpenAPI ${textOf(valueAt(value, ['openapi']))}.`,
          fix: 'Write one of the versions that exist: 3.2.0, 3.1.2, 3.1.1, 3.1.0, 3.0.4, 3.0.3, 3.0.2, 3.0.1 or 3.0.0.',
        }
      }
      return {
        path,
        message: `Value must match pattern ${params.pattern}.`,
        fix: 'Adjust the value so that it matches the required pattern.',
      }
    case 'uniqueItems':
      return {
        path: [...path, Math.max(params.i, params.j)],
        message: 'This entry stands in the list twice.',
      }
    case 'not': {
      const owner = recordOf(valueAt(value, pointerKeys(instancePath)))
      // The error does not name the keys that clash, so the known pairs are looked up in the
      // object itself. With both example and examples present, the path leads to examples.
      const pair = exclusive.find((keys) => keys.every((key) => Object.hasOwn(owner, key)))
      if (!pair) return { path, message: sentence(message ?? keyword) }
      const [one, other] = pair
      return { path: [...path, other], message: `"${one}" and "${other}" can't stand side by side.` }
    }
    default:
      // The lookup in sizes keeps out `minimum`, which also starts with "min" but limits a number,
      // not a size.
      if (keyword.startsWith('min') && params.limit === 1 && sizes[keyword])
        return { path, message: 'Value must not be empty.' }
      if (sizes[keyword]) return { path, message: sizes[keyword](params.limit) }
      return { path, message: message ? sentence(message) : `Schema violation (${keyword}).` }
  }
}

/** Keys that OpenAPI lets nobody write together. */
const exclusive = [
  ['example', 'examples'],
  ['schema', 'content'],
  ['operationRef', 'operationId'],
] as const

const entriesAtLeast = (limit: number) => `The number of entries must be at least ${limit}.`
const entriesAtMost = (limit: number) => `The number of entries must be at most ${limit}.`
const sizes: Record<string, (limit: number) => string> = {
  minItems: entriesAtLeast,
  minProperties: entriesAtLeast,
  minLength: (limit) => `The number of characters must be at least ${limit}.`,
  maxItems: entriesAtMost,
  maxProperties: entriesAtMost,
  maxLength: (limit) => `The number of characters must be at most ${limit}.`,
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

/** What YAML reads as it stands, without quotes. */
const isPlain = (value: unknown) => typeof value !== 'string' || /^[a-z][\w-]*$/i.test(value)

const collections = {
  json: { array: 'a JSON array ([...])', object: 'a JSON object ({...})' },
  yaml: {
    array: 'a list, each entry on a line that begins with "- "',
    object: 'keys with their values, indented below it',
  },
}

function typeAdvice(
  type: string,
  place: string,
  notation: 'json' | 'yaml',
): Pick<Description, 'fix' | 'action'> {
  // Only a single array or object gets an action; a union such as "array or null" takes the
  // default and gets advice alone.
  switch (type) {
    case 'array':
    case 'object':
      return {
        fix: `Write ${place} as ${collections[notation][type]}.`,
        action: { kind: 'replace-null', type },
      }
    default:
      return { fix: `Change the value of ${place} to ${/^[aio]/.test(type) ? 'an' : 'a'} ${type}.` }
  }
}

/**
 * The text must not be empty, because its first character is read.
 */
const sentence = (text: string) => text[0]!.toUpperCase() + text.slice(1) + (text.endsWith('.') ? '' : '.')

/** Tells list positions from keys that look like numbers by walking the value. */
function semanticPath(pointer: string, value: unknown): DocumentPath {
  let current = value
  return pointerKeys(pointer).map((key) => {
    // Needs the value as well as the key: in /tags/0 the 0 becomes a number because tags is a
    // list, while in /responses/200 the key of an object stays text.
    const isPosition = Array.isArray(current) && /^(?:0|[1-9]\d*)$/.test(key)
    const isObject = typeof current === 'object' && current !== null
    // Only own properties are followed, not inherited names such as "constructor". Once the value
    // is lost, the remaining keys stay text.
    current = isObject && Object.hasOwn(current as object, key) ? (current as never)[key] : undefined
    return isPosition ? Number(key) : key
  })
}
