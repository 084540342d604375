/*
 * Finds the versions of an API and writes them into addresses that leave a place for them. Marks
 * on controllers are read by `versionsOf`, whose result can feed `withVersions`. Route groups work
 * the other way round: `placeGroup` adds them at once with the open path, and version calls met
 * later in the trace fill it in through `waiting`.
 */
import type { FunctionCode, Mark } from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { type Module, oneOf, outside, textOf, type Value } from '../../program/values'
import { each } from '../../types/basics'
import type { Marks } from '../marks'
import type { Router } from '../routes'
import { madeOf } from './aspnet-marks'

// `api/v{version:apiVersion}` stands for as many addresses as there are versions.

const open = /\{\w+:apiVersion\}/

/** `2.0` is written as `2` in an address. */
const written = (value: Value | undefined): string | undefined => {
  // `new ApiVersion(2, 1)` gives `2.1` and `(2, 0)` gives `2`; arguments after the second are
  // ignored. If the first part can't be read, there is no version.
  const one = oneOf(value)
  // `new ApiVersion(2, 1)`
  const parts = one.is === 'outside' ? (one.args ?? []).slice(0, 2) : [one]
  const said = parts.map(textOf)
  return said[0] && said.filter(Boolean).join('.').replace(/\.0$/, '')
}

/** An address with each of its versions; without one, the first is meant. */
export function withVersions(path: string, find: () => readonly string[]): string[] {
  // `find` is only called if there is a place to fill. With `2` and `1`,
  // `api/v{version:apiVersion}/cars` gives `api/v2/cars` and `api/v1/cars`.
  if (!open.test(path)) return [path]
  const versions = find()
  return (versions.length > 0 ? versions : ['1']).map((one) => path.replace(open, one))
}

/** `[ApiVersion("2.0")]` above a method says more than above its class; so does `class NewestAttribute : ApiVersionAttribute`. */
export function versionsOf(
  tracer: Tracing,
  marks: Marks,
  module: Module,
  method: FunctionCode,
  all: readonly Mark[],
): string[] {
  const saidBy = (some: readonly Mark[]) =>
    some.flatMap((mark) => {
      if (/^(?:MapTo)?ApiVersion$/.test(mark.name)) return written(marks.value(mark)) ?? []
      const own = madeOf(tracer, marks, module, mark, /^(?:MapTo)?ApiVersion(?:Attribute)?$/)
      return written(own?.above?.args?.[0]) ?? []
    })
  // Marks whose version can't be read count for nothing, so a method that has only such marks
  // falls back to `all`.
  const own = saidBy(method.marks)
  return own.length > 0 ? own : saidBy(all)
}

type Placed = { is: 'router'; path: string; router: Router }

/** Where groups stand that wait for their versions. */
const waiting = new WeakMap<Router, { within: Router; placed: Placed; path: string }>()

export function placeGroup(within: Router, path: string, router: Router): void {
  const placed: Placed = { is: 'router', path, router }
  within.add(placed)
  // Keeps the very object that was added, because `addVersion` changes its path later.
  if (open.test(path)) waiting.set(router, { within, placed, path })
}

function addVersion(router: Router, version: string): void {
  const group = waiting.get(router)
  if (!group) return
  const path = group.path.replace(open, version)
  // The first version, say `1`, turns the open path of the placed group into `/v1`. A second, `2`,
  // finds it filled and adds the same router again under `/v2`. Both start from `group.path`,
  // which keeps its open place.
  if (open.test(group.placed.path)) group.placed.path = path
  else if (group.placed.path !== path) group.within.add({ is: 'router', path, router })
}

const set = 'aspnet.Versions'

const addTo = (call: Call, versions: readonly (string | undefined)[]): Value | undefined => {
  const one = oneOf(call.self)
  if (one.is !== 'outside') return call.self
  for (const version of versions) {
    if (version === undefined) continue
    // An array belongs to a version set, which just collects; other data is taken as the router of
    // a group, which gets its address now.
    if (Array.isArray(one.data)) one.data.push(version)
    else if (one.data) addVersion(one.data as Router, version)
  }
  return one
}

const hasVersion: Native = (call) => addTo(call, [written(call.args[0])])

export const versions: Record<string, Native> = {
  // `: base(new ApiVersion(3, 0))`
  ...each('ApiVersionAttribute MapToApiVersionAttribute', ({ args }: Call) =>
    outside('ApiVersion', { args }),
  ),
  'any.NewApiVersionSet': () => outside(set, { data: [] }),
  ...methodsOf(
    [set],
    each('ReportApiVersions Build AdvertisesApiVersion', ({ self }: Call) => self),
  ),
  ...each('any.HasApiVersion any.HasDeprecatedApiVersion', hasVersion),
  'any.WithApiVersionSet': (call) => {
    // Copies what the set holds at this moment, so its versions have to be noted before it is
    // handed over.
    const given = oneOf(call.args[0])
    return addTo(call, given.is === 'outside' && Array.isArray(given.data) ? given.data : [])
  },
}
