export interface ValidationIssue {
  message: string
  /** A JSON Pointer where the schema check found it, a list of keys where a rule of our own did. */
  path?: string | string[]
  code?: string
}

/** "%s" stands for the value that the text is about. */
export const OpenApiErrorTexts = {
  EMPTY_OR_INVALID: "Can't find JSON, YAML or filename in data.",
  OPENAPI_VERSION_NOT_SUPPORTED:
    "Can't find supported Swagger/OpenAPI version in the provided document, version must be a string.",
  INVALID_REFERENCE: "Can't resolve reference: %s",
  EXTERNAL_REFERENCE_NOT_FOUND: "Can't resolve external reference: %s",
  SELF_REFERENCE: "Can't resolve reference to itself: %s",
} as const

/** Each finding once: two are the same when message, path and code are. */
export function withoutRepeats<Issue extends ValidationIssue>(issues: Issue[]): Issue[] {
  const seen = new Set<string>()
  return issues.filter(({ message, path, code }) => {
    const key = JSON.stringify([message, Array.isArray(path) ? path.join('.') : path, code])
    return !seen.has(key) && seen.add(key)
  })
}
