import type { ErrorObject, ValidateFunction } from 'ajv'
import Ajv2020 from 'ajv/dist/2020'
import AjvDraft04 from 'ajv-draft-04'
import addFormats from 'ajv-formats'
import { publishedSchemas } from '../schemas/published'
import type { OpenApiVersion } from '../version'
import { componentNameHint, errorMessage } from './error-message'
import { buildErrorTree, type ErrorTreeNode, isEnumOnly, pruneErrorTree } from './error-tree'
import { type ValidationIssue, withoutRepeats } from './issue'

const checks = new Map<OpenApiVersion, ValidateFunction>()

/**
 * The validator copies its list of errors for every part that adds to it. Appending instead takes the check of a large
 * document with the same mistake everywhere from seconds to a moment.
 */
const appendErrors = (code: string): string =>
  code.replace(/vErrors\.concat\(([\w.]+)\)/g, '$1.reduce((all, error) => (all.push(error), all), vErrors)')

function compileCheck(version: OpenApiVersion): ValidateFunction {
  const Ajv = version === '2.0' || version === '3.0' ? AjvDraft04 : Ajv2020
  const ajv = new Ajv({
    strict: false,
    allErrors: true,
    // Both only cost time: the schemas are sound, and the engine optimises the code anyway.
    validateSchema: false,
    code: { optimize: false, process: appendErrors },
  })
  addFormats(ajv)
  ajv.addFormat('media-range', true)
  return ajv.compile(publishedSchemas[version])
}

/** Checks a document against the published schema of its version. Answers nothing when it fits. */
export function schemaIssues(document: unknown, version: OpenApiVersion): ValidationIssue[] {
  const check = checks.get(version) ?? compileCheck(version)
  checks.set(version, check)
  if (check(document)) return []
  const tree = buildErrorTree(check.errors!)
  pruneErrorTree(tree)
  return withoutRepeats(issuesOf(tree, document))
}

function issuesOf(node: ErrorTreeNode, document: unknown): ValidationIssue[] {
  const issue = (path: string, message: string) => ({
    path,
    message: (message + componentNameHint(path, document)).trim(),
  })
  if (isEnumOnly(node.errors)) {
    const { instancePath, message } = node.errors[0] as ErrorObject
    const allowed = new Set(node.errors.flatMap((error) => error.params.allowedValues))
    return [issue(instancePath, `${message}: ${[...allowed].join(', ')}`)]
  }
  return [
    ...node.errors.map((error) => issue(error.instancePath, errorMessage(error, document))),
    ...[...node.children.values()].flatMap((child) => issuesOf(child, document)),
  ]
}
