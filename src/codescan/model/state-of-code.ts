import { type OpenApiDocument, ownMember, setMember } from '../../openapi/document'
import { getOperation, withOperation } from '../../openapi/path-item'
import type { ScanSidecar } from './records'
import { markOf, reviewMark } from './scan-marks'
import { spelledAs } from './spelled-paths'

/** The document, of which each operation says from now on which state of the code it has been compared with. */
export function withStateOfCode(document: OpenApiDocument, { routes }: ScanSidecar): OpenApiDocument {
  const spelled = spelledAs(document)
  const paths = { ...document.paths }
  for (const { method, path, fingerprint } of routes) {
    const own = spelled(path)
    const operation = getOperation(ownMember(paths, own), method)
    if (!operation) continue
    const marked = { ...operation, [reviewMark]: { ...markOf(operation), code: fingerprint } }
    setMember(paths, own, withOperation(paths[own], method, marked))
  }
  return { ...document, paths }
}

/**
 * Whether a document is the one that an earlier scan went into. The one may have come back from a repository without
 * the other: what it lacks then was never taken out by anybody.
 */
export function isOfScan(document: OpenApiDocument, { routes }: ScanSidecar): boolean {
  const spelled = spelledAs(document)
  return routes.every(({ method, path, fingerprint }) => {
    const code = markOf(getOperation(ownMember(document.paths, spelled(path)), method))?.code
    return code === undefined || code === fingerprint
  })
}
