import type { ErrorObject } from 'ajv'

/** Validator errors by the place that they are about. */
export interface ErrorTreeNode {
  errors: ErrorObject[]
  children: Map<string, ErrorTreeNode>
}

const newNode = (): ErrorTreeNode => ({ errors: [], children: new Map() })

/** A list position belongs to the key before it: "/paths", "/~1pets", "/get", "/parameters/0". */
const segmentsOf = (path: string): string[] => path.match(/\/[^/]*(?:\/\d+(?=\/|$))?/g) ?? [path]

export function buildErrorTree(errors: readonly ErrorObject[]): ErrorTreeNode {
  const root = newNode()
  for (const error of errors) {
    let node = root
    for (const segment of segmentsOf(error.instancePath)) {
      const child = node.children.get(segment) ?? newNode()
      node.children.set(segment, child)
      node = child
    }
    node.errors.push(error)
  }
  return root
}

export const isEnumOnly = (errors: readonly ErrorObject[]): boolean =>
  errors.length > 0 && errors.every((error) => error.keyword === 'enum')

const holdsOtherThanEnum = (node: ErrorTreeNode): boolean =>
  node.errors.some((error) => error.keyword !== 'enum') ||
  [...node.children.values()].some(holdsOtherThanEnum)

/** Keeps, for every place in the document, what tells the reader most. */
export function pruneErrorTree(node: ErrorTreeNode): void {
  const telling = new Set([...node.children.values()].filter(holdsOtherThanEnum))
  for (const [segment, child] of node.children) {
    pruneErrors(child)
    const siblingsTell = telling.size > (telling.has(child) ? 1 : 0)
    if (isEnumOnly(child.errors) && siblingsTell) {
      node.children.delete(segment)
    } else {
      pruneErrorTree(child)
    }
    if (!node.children.has(segment) || !holdsOtherThanEnum(child)) telling.delete(child)
  }
}

/**
 * A value that fits none of several forms is reported once for every form. The unexpected or missing member,
 * or an error deeper inside, says more than "matches none of the forms".
 */
function pruneErrors(node: ErrorTreeNode): void {
  const all = node.errors
  const only = (keyword: string) => all.filter((error) => error.keyword === keyword)
  const without = (...keywords: string[]) => all.filter((error) => !keywords.includes(error.keyword))
  const has = (keyword: string) => all.some((error) => error.keyword === keyword)
  const unexpected = has('additionalProperties') || has('unevaluatedProperties')

  if (unexpected) node.errors = without('if')
  if (has('oneOf') && has('required')) {
    const missing = only('required').filter((error) => error.params.missingProperty !== '$ref')
    if (unexpected) node.errors = without('required', 'oneOf')
    else if (node.children.size > 0) node.errors = []
    else node.errors = missing.length > 0 ? missing : only('oneOf')
  } else if (has('oneOf')) {
    if (node.children.size > 0) node.errors = []
    else if (only('oneOf').length > 1) node.errors = only('oneOf').slice(0, 1)
  } else if (has('required')) {
    node.errors = only('required')
    node.children.clear()
  }
  if (node.children.size > 0) {
    node.errors = has('anyOf') ? [] : node.errors.filter((error) => error.keyword !== 'if')
  }
}
