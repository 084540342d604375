import type { OpenApiDocument } from '../src/openapi/document'
import { listOperations } from '../src/openapi/path-item'
import { addOperationToDocument } from '../src/request/model/add-operation'
import { documentOperation, operationRequest } from '../src/request/model/operation-request'
import { requestToOperation } from '../src/request/model/request-to-operation'
import { type Figure, median, peakMemory } from './frame'
import { largeDocument } from './large-document'

/** What the debugger asks of the request model, for all operations of a large document at once. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const document: OpenApiDocument = JSON.parse(text)
  const operations = Object.entries(document.paths!).flatMap(([path, pathItem]) =>
    listOperations(pathItem).map(([method, operation]) => ({ place: { path, method }, operation })),
  )
  const requests = () => operations.map(({ place }) => operationRequest(document, place)!)
  const back = () =>
    operations.map(({ place, operation }) => {
      const request = operationRequest(document, place)!
      return documentOperation(document, place, requestToOperation({ protocol: 'http', operation, request }))
    })
  const addition = { path: '/new', method: 'get', folder: 'New' }

  const baseline = await median(() => JSON.parse(text))
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    const ms = await median(work)
    return { name, ms, ratio: ms / baseline, note: await peakMemory(work) }
  }
  return [
    { name: 'JSON.parse of the 13 MB document', ms: baseline },
    await figure(`a request for each of its ${operations.length} operations`, requests),
    await figure('the same, and back into operations', back),
    await figure('add one operation to it', () => addOperationToDocument(document, addition)),
  ]
}
