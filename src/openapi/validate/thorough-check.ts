import { atOnce } from '../../base/steps'
import { pointerKeys } from '../json-pointer'
import type { OpenApiVersion } from '../version'
import { documentProblems } from './document-problems'
import type { ValidationIssue } from './issue'
import { schemaObjectIssues } from './schema-object'
import { validateOpenApiDocument } from './validate-document'

export interface PlacedIssue {
  message: string
  /** Where it stands; absent for what is wrong with the document as a whole. */
  keys?: readonly string[]
}

/** All that is wrong in a document, each with its place: also in what every tool would still read. */
export async function thoroughCheck(
  input: unknown,
): Promise<{ version?: OpenApiVersion; issues: PlacedIssue[] }> {
  const { errors, version, specification } = await validateOpenApiDocument(input)
  if (!version || !specification) return { issues: errors.map(placed) }
  const isOwnDialect = version === '2.0' || version === '3.0'
  const schemas = isOwnDialect ? [] : schemaObjectIssues(specification)
  const problems = atOnce(documentProblems(specification))
  // Those of references have a message alone: the problems know where each stands.
  const others = errors.filter(({ message }) => !problems.some((problem) => problem.message === message))
  return { version, issues: [...[...others, ...schemas].map(placed), ...problems] }
}

const placed = ({ message, path }: ValidationIssue): PlacedIssue => {
  const keys = typeof path === 'string' ? pointerKeys(path) : path
  return { message, ...(keys && { keys }) }
}
