/*
 * Walks a 3.2 document for cookie parameters that set explode: false although their schema can be
 * an array or an object. Path items lead to operations, operations to callbacks, and callbacks
 * back to path items, so visitPathItem and visitCallback call each other. The walk starts at paths
 * and webhooks and ends with the reusable components. All visitors share one issue list and one
 * set of visited path items, and each hands down the key path that an issue will report.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { listOperations, operationKeyPath } from '../path-item'
import { dereference, dereferencePath } from '../references/resolve-reference'
import { detectVersion } from '../version'
import type { ValidationIssue } from './issue'

/** Cookie parameters of a 3.2 document that no cookie can carry. */
export function cookieParameterIssues(document: JsonObject): ValidationIssue[] {
  if (detectVersion(document) !== '3.2') return []
  const issues: ValidationIssue[] = []
  // Looking at shared callbacks from every place that uses them would double the work with each level.
  const seen = new Set<unknown>()
  const entries = (value: unknown) => (isRecord(value) ? Object.entries(value) : [])

  // The path names the place of use, not the target of a reference. A shared parameter is
  // therefore reported where an operation refers to it and again under components.
  const visitParameter = (value: unknown, path: string[]) => {
    const parameter = dereference(value, document)
    // Explode has to be written out as false; a parameter that leaves it out passes.
    if (!isRecord(parameter) || parameter.in !== 'cookie' || parameter.explode !== false) return
    const { name, style = 'form', schema } = parameter
    if (typeof name !== 'string' || 'content' in parameter || !holdsSeveralValues(schema, document)) return
    // A missing style was read as form above, so it is judged and named in the message like a
    // written one.
    if (style !== 'form' && style !== 'cookie') return
    issues.push({
      path: [...path, 'explode'],
      message: `Cookie parameter "${name}" cannot serialize an array or object with style: ${style} and explode: false because comma-separated cookie values are invalid. Use style: cookie with explode: true.`,
    })
  }
  const visitParameters = ({ parameters }: JsonObject, path: string[]) => {
    if (!Array.isArray(parameters)) return
    parameters.forEach((parameter, index) => {
      visitParameter(parameter, [...path, 'parameters', String(index)])
    })
  }
  const visitPathItem = (value: unknown, path: string[]) => {
    if (seen.has(value)) return
    // Marked before the operations are walked: a callback whose own operation leads back to the
    // same path item object ends at the check above instead of recursing forever.
    seen.add(value)
    const pathItem = dereferencePath(value, document)
    if (!isRecord(pathItem)) return
    visitParameters(pathItem, path)
    for (const [method, operation] of listOperations(pathItem)) {
      const place = [...path, ...operationKeyPath(method, pathItem)]
      visitParameters(operation, place)
      for (const [name, callback] of entries(operation.callbacks)) {
        visitCallback(callback, [...place, 'callbacks', name])
      }
    }
  }
  const visitCallback = (callback: unknown, path: string[]) => {
    for (const [expression, pathItem] of entries(dereference(callback, document))) {
      // Keys with x- are extensions, not URL expressions, so their values are not read as path
      // items.
      if (!expression.startsWith('x-')) visitPathItem(pathItem, [...path, expression])
    }
  }

  for (const root of ['paths', 'webhooks']) {
    for (const [key, pathItem] of entries(document[root])) {
      if (!key.startsWith('x-')) visitPathItem(pathItem, [root, key])
    }
  }
  const visitors = { parameters: visitParameter, pathItems: visitPathItem, callbacks: visitCallback }
  for (const [kind, visit] of Object.entries(visitors)) {
    const components = isRecord(document.components) ? document.components[kind] : undefined
    for (const [name, component] of entries(components)) visit(component, ['components', kind, name])
  }
  return issues
}

/** Whether a schema describes a list or an object, itself or in one of the schemas that it is made of. */
function holdsSeveralValues(value: unknown, document: JsonObject, seen = new Set<unknown>()): boolean {
  // Schemas may refer to themselves. Answering false for one already met loses nothing, because
  // its first visit feeds the same overall answer.
  if (seen.has(value)) return false
  seen.add(value)
  const schema = dereference(value, document)
  if (!isRecord(schema)) return false
  // Type may be one name or a list: "array" becomes ["array"], and ["array", "null"] stays as it
  // is, so one includes call serves both.
  const types = [schema.type].flat()
  return (
    types.includes('array') ||
    types.includes('object') ||
    [schema.anyOf, schema.oneOf, schema.allOf].flat().some((part) => holdsSeveralValues(part, document, seen))
  )
}
