/*
 * Notes where requests carry an API version. `AddApiVersioning` turns this on and calls the
 * options callback, whose assignments reach the two setters below it; `noteAskedVersion` then adds
 * the inputs to the contract of a route.
 */
import type { Native } from '../../program/natives'
import { allOf, type Outside, oneOf, outside, plainTextOf, texts, type Value } from '../../program/values'
import type { Reading } from '../routes'
import { OfProgram } from './aspnet-programs'

// Where an address doesn't name its version, the request has to, unless the program takes one for granted.

interface Place {
  in: 'query' | 'header'
  name: string
}

interface Said {
  isOn?: true
  isAssumed?: true
  places: readonly Place[]
}
const said = new OfProgram((): Said => ({ places: [{ in: 'query', name: 'api-version' }] }))

/** `ApiVersionReader.Combine(new UrlSegmentApiVersionReader(), new HeaderApiVersionReader("X-Version"))` */
function placesOf(value: Value | undefined): Place[] {
  const one = oneOf(value)
  // A reader that can't be told gives no place, and so nothing is asked.
  if (one.is !== 'outside') return []
  const args = (one as Outside).args ?? []
  const names = args.flatMap((arg) => plainTextOf(arg) ?? [])
  if (/HeaderApiVersionReader/.test(one.path)) return names.map((name) => ({ in: 'header', name }))
  if (/QueryStringApiVersionReader/.test(one.path))
    return (names.length > 0 ? names : ['api-version']).map((name) => ({ in: 'query', name }))
  // `Combine` comes here and gathers from its arguments; a `UrlSegmentApiVersionReader` without
  // arguments adds nothing.
  return args.flatMap(placesOf)
}

export const askedVersions: Record<string, Native> = {
  'any.AddApiVersioning': ({ tracer, args, module }) => {
    said.now(tracer).isOn = true
    if (args[0]) tracer.call(args[0], [outside('ApiVersioningOptions')], module)
    return undefined
  },
  'ApiVersioningOptions.AssumeDefaultVersionWhenUnspecified=': ({ tracer, args }) => {
    // Only a plain `false` leaves the version needed; a value that can't be told counts as
    // assumed.
    if (allOf(args[0]!).some((one) => one.is !== 'constant' || one.value !== false))
      said.now(tracer).isAssumed = true
    return undefined
  },
  'ApiVersioningOptions.ApiVersionReader=': ({ tracer, args }) => {
    // Replaces the default `api-version` in the query rather than adding to it.
    said.now(tracer).places = placesOf(args[0])
    return undefined
  },
}

/**
 * Fits a whole segment, as in `/api/v1/books`, `/api/2.0/books` or `/api/v{version}/books`.
 */
const namesVersion = /(?:^|\/)(?:v?\d+(?:\.\d+)?|v?\{\w*version\w*\})(?:\/|$)/i

/** For what is said to have versions. */
export function noteAskedVersion({ tracer, contract, route, path }: Reading): void {
  const [own] = said.near(tracer, route.module)
  if (!own?.isOn || own.isAssumed || namesVersion.test(path)) return
  for (const place of own.places) {
    const input = contract[place.in].get(place.name)
    input.schema = texts
    // With several places, any one of them will do, so none can be required alone.
    input.required = own.places.length === 1
  }
}
