import { isGenerated, namesInBraces } from '../../base/names-in-braces'
import type { OpenApiDocument } from '../document'
import { buildDocument } from './build-document'
import { readCurl } from './curl/read-curl'
import type { KeptRequest } from './kept-request'
import { readCollection } from './postman/read-collection'
import type { SourceVariable } from './source-api'
import { type Task, Warnings } from './warnings'

export interface ConvertedSource {
  document: OpenApiDocument
  requestCount: number
  /** What the document can't hold, one sentence each. */
  warnings: string[]
  beside: KeptBeside
}

/** What requests need and a document has no place for. */
export interface KeptBeside {
  requests: KeptRequest[]
  variables: SourceVariable[]
  /** What is lost all the same, one sentence each. */
  warnings: string[]
  /** An environment may do them. */
  tasks: Task[]
}

/** An OpenAPI 3.2 document from curl commands or a Postman collection (format 2). */
export function convertSource(kind: 'curl' | 'postman', text: string): ConvertedSource {
  const warnings = new Warnings()
  const api = kind === 'curl' ? readCurl(text, warnings) : readCollection(text, warnings)
  if (api.requests.length === 0) {
    throw new Error(
      kind === 'curl' ? 'No curl command with a URL was found.' : 'The collection holds no requests.',
    )
  }
  const { document, requests, variables } = buildDocument(api, warnings)
  const defined = new Set(variables.flatMap(({ name, value }) => (value ? [name] : [])))
  // Names with a dollar sign make up their own values.
  for (const name of namesInBraces(JSON.stringify(document)).filter((name) => !isGenerated(name))) {
    const text = 'Define these variables in an environment before you send requests'
    warnings.addTask(text, name, defined.has(name))
  }
  return {
    document,
    requestCount: api.requests.length,
    warnings: warnings.list(),
    beside: {
      requests,
      variables,
      warnings: warnings.list(true),
      tasks: warnings.tasks(),
    },
  }
}
