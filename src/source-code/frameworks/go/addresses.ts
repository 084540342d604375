import { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { hole } from '../../program/values'
import type { Route, Router } from '../routes'

// A handler of all addresses below `/jobs/` splits the rest itself: `/jobs/{id}`, `/jobs/{id}/stop`.

interface Below {
  router: Router
  route: Route
}

const mostEndings = 100
const steps = 5000

const waiting = once((): Below[] => [])

/** Notes a route that may stand for several. */
export function noteBelow(tracer: Tracing, router: Router, route: Route): void {
  if (/[^/]\/$/.test(route.path)) waiting(tracer).push({ router, route })
}

/** Puts the addresses that the code looks for in the place of the one that stands for all. */
export function splitAddresses(tracer: Tracing): void {
  for (const { router, route } of waiting(tracer)) {
    const all = new Set([''])
    let isRead = false
    const routeAt = (ending: string): Route => ({
      ...route,
      path: `${route.path}{id}${ending}`,
      read: (reading) => {
        reading.contract.address = `${route.path}${hole('id')}${ending}`
        route.read(reading)
      },
    })
    for (const ending of all) {
      for (const method of ['GET', 'PUT']) {
        const contract = new Contract(method)
        const one = routeAt(ending)
        tracer.contract = contract
        tracer.limited(steps, () =>
          one.read({ tracer, contract, route: one, path: one.path, guards: [], below: [] }),
        )
        isRead ||= contract.isTakenApart
        for (const other of contract.endings) if (all.size < mostEndings) all.add(other)
      }
    }
    const at = router.entries.findIndex((one) => one.is === 'route' && one.route === route)
    if (!isRead || at < 0) continue
    router.entries.splice(
      at,
      1,
      ...[...all].map((ending) => ({ is: 'route' as const, route: routeAt(ending) })),
    )
  }
}
