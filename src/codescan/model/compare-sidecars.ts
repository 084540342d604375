import type { ScanSidecar, SidecarRoute } from './records'
import { referenceOf } from './routes'

export interface ScanDifference {
  added: number
  changed: number
  removed: SidecarRoute[]
}

/** What has happened in the code since the last scan; nothing where one of the two is missing. */
export function compareSidecars(
  previous: ScanSidecar | null | undefined,
  current: ScanSidecar | undefined,
): ScanDifference {
  if (!previous || !current) return { added: 0, changed: 0, removed: [] }
  const before = byKey(previous.routes)
  const now = byKey(current.routes)
  const known = [...now.values()].filter(({ key }) => before.has(key))
  return {
    added: now.size - known.length,
    changed: known.filter(({ key, fingerprint }) => before.get(key)!.fingerprint !== fingerprint).length,
    removed: previous.routes.filter(({ key }) => !now.has(key)),
  }
}

/** References of the routes of which the code says the same in both, be it at another address. */
export function unchangedRoutes(previous: ScanSidecar, current: ScanSidecar): Set<string> {
  const [before, now] = [byKey(previous.routes), byKey(current.routes)]
  const gone = previous.routes.filter(({ key }) => !now.has(key))
  const moved = new Set(gone.map(({ fingerprint }) => fingerprint))
  const isSame = ({ key, fingerprint }: SidecarRoute) =>
    before.has(key) ? before.get(key)!.fingerprint === fingerprint : moved.has(fingerprint)
  return new Set(current.routes.filter(isSame).map(referenceOf))
}

const byKey = (routes: readonly SidecarRoute[]) => new Map(routes.map((route) => [route.key, route]))
