/*
 * Turns errors of the schema validator into sentences for the author of the document. errorMessage
 * chooses the wording by the error's keyword and looks into the checked value where the
 * validator's own text says too little, above all for a malformed $ref. componentNameHint is
 * separate: its text is appended to a finished message, so it begins with a space and is empty
 * when there is nothing to add.
 */
import type { ErrorObject } from 'ajv'
import { isRecord } from '../../base/record'
import { percentDecoded, pointerKeys, valueAt } from '../json-pointer'

const componentName = /^[a-zA-Z0-9._-]+$/

/**
 * Has no end anchor, so a reference deeper into a component still yields the component's name.
 */
const componentReference =
  /^\/components\/(?:schemas|responses|parameters|examples|requestBodies|headers|securitySchemes|links|callbacks|pathItems|mediaTypes)\/([^/]*)/

/** What one error of the schema validator says to the person who wrote `document`. */
export function errorMessage(error: ErrorObject, document: unknown): string {
  // The instancePath is a pointer into the value that was validated, so `document` must be that
  // very value: the whole document for schemaIssues, a single schema for schemaObjectIssues.
  const { keyword, params, instancePath, message = '' } = error
  switch (keyword) {
    case 'additionalProperties':
      return `Property ${params.additionalProperty} is not expected to be here`
    case 'unevaluatedProperties':
      return `Property ${params.unevaluatedProperty} is not expected to be here`
    case 'required':
      return message
    case 'pattern': {
      // The validator sets propertyName when a key itself breaks the rule; otherwise the key is
      // taken from the end of the path.
      const name = error.propertyName ?? nameOfValue(instancePath, document)
      return name === undefined
        ? `${keyword} ${message}`
        : `Property "${name}" must match pattern ${params.pattern}`
    }
    case 'format':
      return params.format === 'uri-reference' && instancePath.endsWith('/$ref')
        ? referenceMessage(valueAt(document, pointerKeys(instancePath)))
        : `${keyword} ${message}`
    default:
      return `${keyword} ${message}`
  }
}

/** The key that the value stands under; list elements have none. */
function nameOfValue(path: string, document: unknown): string | undefined {
  const keys = pointerKeys(path)
  const name = keys.pop()
  // For a path ending in /parameters/0 the parent is a list, and "0" would mean nothing as a
  // property name, so the caller falls back to the general text.
  return Array.isArray(valueAt(document, keys)) ? undefined : name
}

/**
 * The first cause that matches is the one told, so a reference with several mistakes shows them
 * one at a time.
 */
function referenceMessage(reference: unknown): string {
  if (typeof reference !== 'string' || reference === '') return '$ref is not a valid URI reference'
  if (/[^\x00-\x7f]/.test(reference)) {
    return `$ref "${reference}" contains non-ASCII characters. Percent-encode them using UTF-8 (RFC 3986).`
  }
  // Matches a "%" without two hexadecimal digits after it: "%2" and "%zz" do, "%20" does not.
  if (/%(?![\da-f]{2})/i.test(reference)) {
    return `$ref "${reference}" contains invalid percent-encoding. Each "%" must be followed by two hexadecimal digits; encode a literal "%" as "%25".`
  }
  if (/\s/.test(reference)) {
    return `$ref "${reference}" contains whitespace. Remove it or percent-encode it (for example, use "%20" for a space).`
  }
  return `$ref "${reference}" is not a valid URI reference`
}

/** Encoding a reference properly does not help when the component's name itself is not allowed: says so. */
export function componentNameHint(path: string, document: unknown): string {
  if (!path.endsWith('/$ref') || !isRecord(document) || typeof document.openapi !== 'string') return ''
  const reference = valueAt(document, pointerKeys(path))
  if (typeof reference !== 'string' || !reference.startsWith('#')) return ''
  // Decoding comes first, so #/components/schemas/My%20Pet gives "My Pet". That reference is
  // properly encoded, yet the space breaks the name rule and the hint appears.
  const name = percentDecoded(reference.slice(1))?.match(componentReference)?.[1]
  return name === undefined || componentName.test(name)
    ? ''
    : ' OpenAPI component names must match "^[a-zA-Z0-9._-]+$". Rename the component and update its references; percent-encoding alone does not fix the component name.'
}
