/*
 * Turns addresses that hold an `apiVersion` placeholder into one address per version. For marked
 * methods, `versionsOf` gathers the versions and `withVersions` fills them in. A route group can't
 * be filled in at once, because its versions are named by later calls in the chain: `placeGroup`
 * puts it in its parent with the placeholder still there and remembers it in `waiting`, and the
 * `versions` calls complete it through `addVersion`.
 */
import type { FunctionCode, Mark } from '../code'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { oneOf, outside, textOf, type Value } from '../program/values'
import { each } from '../types/basics'
import type { Marks } from './marks'
import type { Router } from './routes'

// `api/v{version:apiVersion}` stands for as many addresses as there are versions.

const open = /\{\w+:apiVersion\}/

/** `2.0` is written as `2` in an address. */
const written = (value: Value | undefined): string | undefined => {
  // `"2.0"` and `new ApiVersion(2, 0)` both end as `2`, while `"1.5"` stays as it is.
  const one = oneOf(value)
  // `new ApiVersion(2, 0)`
  const said = one.is === 'outside' ? one.args?.[0] : one
  return textOf(said)?.replace(/\.0$/, '')
}

/** An address with each of its versions; nobody says one: it is the first. */
export const withVersions = (path: string, versions: readonly string[]): string[] =>
  open.test(path) ? (versions.length > 0 ? versions : ['1']).map((one) => path.replace(open, one)) : [path]

/** `[ApiVersion("2.0")]` above a method says more than above its class. */
export function versionsOf(marks: Marks, method: FunctionCode, all: readonly Mark[]): string[] {
  // A method's own marks replace those of the class: with 1.0 and 2.0 on the class and
  // `MapToApiVersion("2.0")` on the method, only `2` is left.
  const own = marks.all(method, 'MapToApiVersion', 'ApiVersion')
  const said = own.length > 0 ? own : all.filter(({ name }) => name === 'ApiVersion')
  return said.flatMap((mark) => written(marks.value(mark)) ?? [])
}

type Placed = { is: 'router'; path: string; router: Router }

/** Where groups stand that wait for their versions. */
const waiting = new WeakMap<Router, { within: Router; placed: Placed; path: string }>()

export function placeGroup(within: Router, path: string, router: Router): void {
  const placed: Placed = { is: 'router', path, router }
  within.add(placed)
  if (open.test(path)) waiting.set(router, { within, placed, path })
}

function addVersion(router: Router, version: string): void {
  const group = waiting.get(router)
  if (!group) return
  const path = group.path.replace(open, version)
  // The first version fills in the entry already placed; a different one adds a second entry for
  // the same router, so 1.0 and 2.0 give `v1` and `v2`.
  if (open.test(group.placed.path)) group.placed.path = path
  else if (group.placed.path !== path) group.within.add({ is: 'router', path, router })
}

const set = 'aspnet.Versions'

const addTo = (call: Call, versions: readonly (string | undefined)[]): Value | undefined => {
  const one = oneOf(call.self)
  if (one.is !== 'outside') return call.self
  for (const version of versions) {
    if (version === undefined) continue
    // A version set collects its versions in an array; other data is taken for the router of a
    // group.
    if (Array.isArray(one.data)) one.data.push(version)
    else if (one.data) addVersion(one.data as Router, version)
  }
  return one
}

const hasVersion: Native = (call) => addTo(call, [written(call.args[0])])

export const versions: Knowledge['calls'] = {
  'any.NewApiVersionSet': () => outside(set, { data: [] }),
  ...methodsOf(
    [set],
    each('ReportApiVersions Build AdvertisesApiVersion', ({ self }: Call) => self),
  ),
  ...each('any.HasApiVersion any.HasDeprecatedApiVersion', hasVersion),
  'any.WithApiVersionSet': (call) => {
    const given = oneOf(call.args[0])
    return addTo(call, given.is === 'outside' && Array.isArray(given.data) ? given.data : [])
  },
}
