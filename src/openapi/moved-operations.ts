import { canonicalJson } from '../base/canonical-json'
import { fingerprint } from '../base/fingerprint'
import type { Steps } from '../base/steps'
import type { OpenApiDocument, Operation } from './document'
import type { EndpointLocation } from './move-operation'
import { findOperation, operationsOf, type PlacedOperation } from './reading/operations'

/** By what an operation is known again at another place. */
export interface OperationMark extends EndpointLocation {
  operationId?: string
  /** Of all that it says. */
  content: string
}

const contentOf = (operation: Operation): string => fingerprint(canonicalJson(operation) ?? '')

/** Undefined when the document has no such operation. */
export function markOf(document: OpenApiDocument, place: EndpointLocation): OperationMark | undefined {
  const operation = findOperation(document, place)?.operation
  if (!operation) return undefined
  const { operationId } = operation
  const { path, method } = place
  return {
    path,
    method,
    content: contentOf(operation),
    ...(typeof operationId === 'string' && { operationId }),
  }
}

/**
 * Where the operations are now that stood elsewhere: those of the same `operationId`, else those that say the same.
 *
 * @param wasThere whether a place is no new one: what has stood there all the time has not come from elsewhere
 */
export function* movedOperations(
  marks: readonly OperationMark[],
  document: OpenApiDocument,
  wasThere: (place: EndpointLocation) => boolean,
): Steps<[from: OperationMark, to: EndpointLocation][]> {
  const lost = marks.filter((mark) => !findOperation(document, mark))
  if (lost.length === 0) return []
  const places = operationsOf(document).filter((place) => !wasThere(place))
  const contents = new Map<PlacedOperation, string>()
  const moved: [OperationMark, EndpointLocation][] = []
  const taken = new Set<PlacedOperation>()
  for (const mark of lost) {
    const free = places.filter((place) => !taken.has(place))
    let found = free.filter(({ operation }) => mark.operationId && operation.operationId === mark.operationId)
    if (found.length === 0) {
      for (const place of free) {
        if (place.method !== mark.method.toLowerCase()) continue
        if (!contents.has(place)) contents.set(place, contentOf(place.operation))
        if (contents.get(place) === mark.content) found.push(place)
        yield
      }
    }
    found = closestTo(mark.path, found)
    // Of several nobody can tell which one it is.
    const [to] = found
    if (!to || found.length > 1) continue
    taken.add(to)
    moved.push([mark, to])
  }
  return moved
}

/** Short operations say the same at many places; a new beginning leaves the end of their paths. */
function closestTo(path: string, places: PlacedOperation[]): PlacedOperation[] {
  const parts = path.split('/').reverse()
  const commonEnd = (other: string) => {
    const others = other.split('/').reverse()
    const end = parts.findIndex((part, at) => part !== others[at])
    return end < 0 ? parts.length : end
  }
  const most = Math.max(...places.map((place) => commonEnd(place.path)))
  return places.filter((place) => commonEnd(place.path) === most)
}
