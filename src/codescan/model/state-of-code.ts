import { fingerprint as fingerprintOf } from '../../base/fingerprint'
import { recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember, setMember } from '../../openapi/document'
import { getOperation, withOperation } from '../../openapi/path-item'
import type { ScanSidecar } from './records'
import { markOf, reviewMark, scanMark } from './scan-marks'
import { spelledAs } from './spelled-paths'

const stateOf = ({ routes }: ScanSidecar) =>
  fingerprintOf(routes.map(({ key, fingerprint }) => `${key} ${fingerprint}`).join('\n'))

/** The document, which says from now on, as each operation does, which state of the code it has been compared with. */
export function withStateOfCode(document: OpenApiDocument, sidecar: ScanSidecar): OpenApiDocument {
  const spelled = spelledAs(document)
  const paths = { ...document.paths }
  for (const { method, path, fingerprint } of sidecar.routes) {
    const own = spelled(path)
    const operation = getOperation(ownMember(paths, own), method)
    if (!operation) continue
    const marked = { ...operation, [reviewMark]: { ...markOf(operation), code: fingerprint } }
    setMember(paths, own, withOperation(paths[own], method, marked))
  }
  return { ...document, paths, [scanMark]: { ...recordOf(document[scanMark]), code: stateOf(sidecar) } }
}

/**
 * Whether a document is the one that an earlier scan went into. The one may have come back from a repository without
 * the other: what it lacks then was never taken out by anybody.
 */
function isOfScan(document: OpenApiDocument, sidecar: ScanSidecar): boolean {
  const { code: state } = recordOf(document[scanMark])
  if (state !== undefined) return state === stateOf(sidecar)
  // Earlier versions have marked the operations alone.
  const spelled = spelledAs(document)
  return sidecar.routes.every(({ method, path, fingerprint }) => {
    const code = markOf(getOperation(ownMember(document.paths, spelled(path)), method))?.code
    return code === undefined || code === fingerprint
  })
}

/** The snapshot that a document was last compared with: the one before the last, if that update has been undone. */
export const snapshotFor = (
  document: OpenApiDocument,
  previous: ScanSidecar | null,
): ScanSidecar | undefined =>
  [previous, previous?.earlier].find((sidecar) => sidecar && isOfScan(document, sidecar)) ?? undefined

/** A snapshot that keeps the one before it, for as long as the document may go back to that. */
export function withEarlier(sidecar: ScanSidecar, previous: ScanSidecar | null): ScanSidecar {
  if (!previous) return sidecar
  const { earlier, ...last } = previous
  const before = stateOf(last) === stateOf(sidecar) ? earlier : last
  return { ...sidecar, ...(before && { earlier: before }) }
}
