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
  const task = 'Define these variables in an environment before you send requests'
  // Names with a dollar sign make up their own values.
  const namedIn = (part: unknown) => namesInBraces(JSON.stringify(part)).filter((name) => !isGenerated(name))
  for (const name of namedIn(document)) warnings.addTask(task, name, defined.has(name))
  // What a request signs in with stands beside the document, unless one of its scripts fetches it.
  const scripts = JSON.stringify(requests.map(({ source }) => source.scripts))
  for (const name of namedIn(requests.map(({ source }) => source.auth)))
    if (!defined.has(name) && !scripts.includes(name)) warnings.addTask(task, name)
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
