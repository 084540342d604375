import type { Called, Contract } from '../../program/contract'
import { objectOf, plain, type Thing, unknown } from '../../sign-in/anonymous/things'
import type { Route, Router } from '../routes'

// `path('login/', show, name='login')`: middleware asks for names rather than addresses.

const names = new WeakMap<Route, Called>()

export const nameRoute = (route: Route, called: Called): void => {
  names.set(route, called)
}

/** Names all routes that a router has got while `add` ran. */
export function naming(router: Router, called: Called, add: () => void): void {
  const before = router.entries.length
  add()
  for (const entry of router.entries.slice(before))
    if (entry.is === 'route' && !names.has(entry.route)) names.set(entry.route, called)
}

/** Middleware may ask which of its addresses a request is for. */
export function showName({ seen }: Contract, route: Route): void {
  if (seen) seen.called = names.get(route)
}

/** What Flask calls it: `orders.show` */
export function endpointOf({ seen }: Contract): string | undefined {
  const { name, spaces = [] } = seen?.called ?? {}
  return name === undefined ? undefined : [...spaces, name].join('.')
}

/** `resolve(request.path_info)`, `request.resolver_match` */
export function resolved({ seen }: Contract): Thing {
  if (!seen?.called) return unknown
  const { name = null, spaces } = seen.called
  const all: Thing = { is: 'list', items: spaces.map(plain) }
  const whole = plain(spaces.join(':'))
  const members = {
    url_name: plain(name),
    view_name: plain([...spaces, name ?? ''].join(':')),
    namespaces: all,
    app_names: all,
    namespace: whole,
    app_name: whole,
  }
  return objectOf(members, () => unknown)
}
