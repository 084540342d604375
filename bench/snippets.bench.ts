/*
 * Times the way from a parsed document to code samples in its stages: operations become requests,
 * and requests become text for each target. Every stage goes through all operations, and its time
 * is divided by that of a plain JSON.parse of the same text, so the ratios depend less on the
 * speed of the machine.
 */
import type { OpenApiDocument } from '../src/openapi/document'
import { listOperations } from '../src/openapi/path-item'
import { generate, listTargets } from '../src/snippets/generate'
import { normalize } from '../src/snippets/normalize'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'

/** Code samples for all operations of a large document, as its reference and its export need them. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const document: OpenApiDocument = JSON.parse(text)
  const operations = Object.entries(document.paths!).flatMap(([path, pathItem]) =>
    listOperations(pathItem).map(([method]) => ({ document, path, method })),
  )
  // Made ahead of the timing, so the last figure covers generate alone. The curl figure hands
  // generate the raw operations instead.
  const requests = operations.map(normalize)
  const targets = listTargets()
  const baseline = await median(() => JSON.parse(text))
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    const ms = await median(work)
    return { name, ms, ratio: ms / baseline }
  }
  // The awaits in this list run one after the other, so no measurement competes with another.
  return [
    { name: 'JSON.parse of the 13 MB document', ms: baseline, ratio: 1 },
    await figure(`a request for each of its ${operations.length} operations`, () =>
      operations.map(normalize),
    ),
    await figure('the same as curl commands', () =>
      operations.map((operation) => generate({ language: 'shell', client: 'curl', ...operation })),
    ),
    await figure(`the requests written for all ${targets.length} targets`, () =>
      requests.map((request) => targets.map((target) => generate({ ...target, request }))),
    ),
  ]
}
