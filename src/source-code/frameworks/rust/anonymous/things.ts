import type { Tracing } from '../../../program/natives'
import type { Located } from '../../../program/values'
import { type Read, refuses } from '../words'

/** What is known of a value in an anonymous request. */
export interface Thing {
  is?: 'none' | 'error' | 'refusal' | 'request' | 'session' | 'true' | 'false' | 'there'
  /** What `Some` and `Ok` hold. */
  of?: Thing
  fields?: Map<string, Thing>
  /** The parts of a tuple. */
  items?: readonly Thing[]
  type?: Located<'type'>
  /** The text of a literal or a constant: `"x-token"` */
  text?: string
}

export interface End {
  thing: Thing
  /** An error that is about something else, such as a database that is down. */
  isOther?: true
  /** The request had been passed to the next handler by then. */
  isPassed: boolean
}

export interface Walk {
  tracer: Tracing
  code: Located<'function'>
  self: Located<'type'> | undefined
  /** The ends that were found so far. */
  ends: End[]
  clues: Clues
  depth: number
}

/** What a function, and all that it calls, has to do with who sends a request. */
export interface Clues {
  reads: Read[]
  /** The functions that look for it. */
  asking: Set<Located<'function'>>
  /** They look at what middleware has found out, or at the session of a visitor. */
  asksSession?: true
  heedsEarlier?: true
  /** Code that can't be read got the request. */
  isShown?: true
  /** Fields in which middleware or a type has left nothing: `principal.session`. */
  lacking: Set<string>
  /** Some way says 401, whatever for. */
  saysUnauthorized?: true
  /** The address that is asked for. */
  address?: string | undefined
  /** They read the address, so the outcome holds for this one only. */
  isOfAddress?: true
  /** What they ask of the address can't be told. */
  isRouteUnread?: true
  steps: number
}

export const unsure: Thing = {}
export const nothing: Thing = { is: 'none' }

/** The name that tells whether the request was passed to the next handler. */
export const handedOn = '!'

/** A function is left here. */
export const left = Symbol('left')

export type Names = Map<string, Thing>

/** The error that this source text describes. */
export function errorOf({ clues }: Walk, words: string): Thing {
  if (!refuses.test(words)) return { is: 'error' }
  if (/401|unauthor|unauthen/i.test(words)) clues.saysUnauthorized = true
  return { is: 'refusal' }
}

/** `Ok(HttpResponse::Unauthorized().finish())` is one, too. */
export const isError = ({ is, of }: Thing): boolean =>
  is === 'error' || is === 'refusal' || (of !== undefined && isError(of))
export const isRefusal = ({ is, of }: Thing): boolean =>
  is === 'refusal' || (of !== undefined && isRefusal(of))

export function leave(walk: Walk, names: Names, thing: Thing): never {
  walk.ends.push({ thing, isPassed: names.get(handedOn) === yes })
  throw left
}

/** Follows all branches; what they return and assign is known only where they agree. */
export function oneWayOf(names: Names, ways: readonly ((names: Names) => Thing)[]): Thing {
  const results: Thing[] = []
  const after: Names[] = []
  for (const way of ways) {
    const own: Names = new Map(names)
    try {
      results.push(way(own))
      after.push(own)
    } catch (error) {
      if (error !== left) throw error
    }
  }
  if (results.length === 0) throw left
  for (const name of names.keys()) names.set(name, agreed(after.map((one) => one.get(name)!)))
  return agreed(results)
}

export function agreed(things: readonly Thing[]): Thing {
  const [first = unsure] = things
  if (things.every((one) => one === first || (one.is && one.is === first.is && !one.of && !first.of)))
    return first
  // Of several texts, such as names of a cookie, the first stands for all.
  if (things.every(({ text }) => text !== undefined)) return first
  return things.some(({ is, fields }) => is === 'refusal' || fields?.has('?')) ? mayBeRefused : unsure
}

/** A refusal on one way, and something else on another. */
const mayBeRefused: Thing = { fields: new Map([['?', nothing]]) }

export const no = { is: 'false' } as const
export const yes = { is: 'true' } as const

export function choose(
  names: Names,
  test: (names: Names) => boolean | undefined,
  then: (names: Names) => Thing,
  otherwise: (names: Names) => Thing,
): Thing {
  const own: Names = new Map(names)
  const isMeant = test(own)
  const meant = (after: Names) => {
    const value = then(own)
    for (const name of after.keys()) after.set(name, own.get(name)!)
    return value
  }
  if (isMeant === true) return meant(names)
  if (isMeant === false) return otherwise(names)
  return oneWayOf(names, [meant, otherwise])
}

/** `find(user)?` leaves with what went wrong. */
export function tried(walk: Walk, names: Names, thing: Thing): Thing {
  // `?` returns `None` only from a function that returns an `Option`.
  const { returns } = walk.code.code
  const isLeaving = thing.is === 'none' && returns?.is === 'named' && /Option$/.test(returns.name)
  if (isError(thing) || isLeaving) return leave(walk, names, thing)
  if (thing.of || thing.is === 'none') return thing.of ?? thing
  if (thing.fields?.has('?')) walk.ends.push({ thing: { is: 'refusal' }, isPassed: false })
  else walk.ends.push({ thing: { is: 'error' }, isOther: true, isPassed: false })
  return thing
}
