/*
 * Writes the YAML text of an OpenAPI document without paths from a title and a version. Both are
 * trimmed and checked first, so a blank one throws before anything is written.
 */
import { dump } from 'js-yaml'

export class WorkspaceYamlError extends Error {
  override readonly name = 'WorkspaceYamlError'

  constructor(
    readonly code: 'INVALID_ARGUMENT',
    message: string,
  ) {
    super(message)
  }
}

/** The text of a new document. */
export function newSpecSkeleton(title: string, version = '1.0.0'): string {
  const info = { title: filled('title', title), version: filled('version', version) }
  // A width of -1 keeps a long title from being folded over several lines.
  return dump({ openapi: '3.2.0', info, paths: {} }, { lineWidth: -1 })
}

function filled(field: string, value: unknown): string {
  if (typeof value !== 'string') {
    throw new WorkspaceYamlError('INVALID_ARGUMENT', `${field} must be a string.`)
  }
  const text = value.trim()
  if (!text) throw new WorkspaceYamlError('INVALID_ARGUMENT', `${field} must not be empty.`)
  return text
}
