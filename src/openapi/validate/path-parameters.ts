/*
 * Compares the variables of a path template with the path parameters declared for it, in both
 * directions. pathItemIssues does the work for one path: parameters of the path item count for
 * each of its operations, and an operation adds its own. pathParameterIssues runs it over all
 * paths and removes repeats, while documentProblems calls it path by path. Issue paths start at
 * the document root, so callers add no prefix.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { listOperations, operationKeyPath } from '../path-item'
import { templateNames } from '../path-template'
import { dereference, dereferencePath } from '../references/resolve-reference'
import { type ValidationIssue, withoutRepeats } from './issue'

/** Path parameters and path templates that don't match each other. */
export function pathParameterIssues(document: JsonObject): ValidationIssue[] {
  if (!isRecord(document.paths)) return []
  return withoutRepeats(
    Object.entries(document.paths).flatMap(([template, pathItem]) =>
      pathItemIssues(template, pathItem, document),
    ),
  )
}

/** Those of one path. */
export function pathItemIssues(template: string, value: unknown, document: JsonObject): ValidationIssue[] {
  const pathItem = dereferencePath(value, document)
  if (!isRecord(pathItem)) return []
  const operations = listOperations(pathItem)
  // With no operation nothing uses the template, so even a parameter that matches no variable goes
  // unreported.
  if (operations.length === 0) return []
  const names = templateNames(template)
  const unknown = (parameters: PathParameter[]): ValidationIssue[] =>
    parameters
      .filter(({ name }) => !names.includes(name))
      .map(({ name, path }) => ({
        path,
        message: `Path parameter "${name}" must have the corresponding {${name}} segment in the "${template}" path`,
      }))

  const shared = pathParameters(pathItem, ['paths', template], document)
  // Checked once, before the loop; inside it, a wrong shared parameter would be reported again for
  // each operation.
  const issues = unknown(shared)
  for (const [method, operation] of operations) {
    const path = ['paths', template, ...operationKeyPath(method, pathItem)]
    const own = pathParameters(operation, path, document)
    issues.push(...unknown(own))
    // For /shops/{id}/pets/{pet} with id shared, an operation that declares pet is complete; one
    // that declares nothing gets a single issue, for pet, at the operation.
    const defined = new Set([...shared, ...own].map(({ name }) => name))
    for (const name of names) {
      if (defined.has(name)) continue
      issues.push({
        path,
        message: `Declared path parameter "${name}" needs to be defined as a path parameter at either the path or operation level`,
      })
    }
  }
  return issues
}

interface PathParameter {
  name: string
  path: string[]
}

function pathParameters({ parameters }: JsonObject, owner: string[], document: JsonObject): PathParameter[] {
  if (!Array.isArray(parameters)) return []
  // The index is the position in the full list, before other parameters are dropped: a path
  // parameter after one query parameter is reported at parameters, 1, name.
  return parameters.flatMap((value, index) => {
    const parameter = dereference(value, document)
    return isRecord(parameter) && parameter.in === 'path' && typeof parameter.name === 'string'
      ? [{ name: parameter.name, path: [...owner, 'parameters', String(index), 'name'] }]
      : []
  })
}
