import type { OpenApiDocument } from '../document'
import { buildDocument } from './build-document'
import { readCurl } from './curl/read-curl'
import { readCollection } from './postman/read-collection'
import { Warnings } from './warnings'

export interface ConvertedSource {
  document: OpenApiDocument
  requestCount: number
  /** What the document can't hold, one sentence each. */
  warnings: string[]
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
  const document = buildDocument(api, warnings)
  // Names with a dollar sign make up their own values.
  for (const [, name] of JSON.stringify(document).matchAll(/\{\{([^${}][^{}]*)\}\}/g)) {
    warnings.addTask('Define these variables in an environment before you send requests', name!)
  }
  return { document, requestCount: api.requests.length, warnings: warnings.list() }
}
