import { type Located, plainTextOf } from '../../../program/values'
import { End } from '../../../sign-in/anonymous/ends'
import { wordsIn } from '../../../sign-in/anonymous/responses'
import {
  decided,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  type Thing,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Way } from '../../../sign-in/anonymous/way'
import { isForOthers } from '../../../sign-in/names'
import { refusal } from '../../../sign-in/refusing'
import { signInWithCookie } from '../../../sign-in/sign-ins'
import { statusNamed } from '../../status'

// What a request of Go has with it while it is followed, and how it ends.

/** An error that is there because the request shows nothing of who sends it. */
export const lost: Thing = { is: 'unknown', isThere: true, isMissed: true }

export const none = plain(null)
export const listOf = (...items: Thing[]): Thing => ({ is: 'list', items })

/** What is looked up by such a name shows who sends a request. */
export const showsWho =
  /auth(?!or(?!i[sz]))|token|jwt|session|\bsid\b|user(?!_?agent)|\buid|claims|account|identity|principal|permission|\badmin|\brole|member|viewer|api[-_]?key|(?<!idempotency|cache)-key\b|secret|signature|bearer/i

/** What a request has with it, beside what it was sent with. */
export interface Kept {
  /** The next handler, as middleware gets it. */
  next: Thing
  /** What the last middleware has handed on, such as a context of the program's own. */
  carried?: readonly Thing[]
  values: Map<unknown, Thing>
  status: Thing | undefined
  isAborted: boolean
  /** It asked for something that middleware before it may have kept. */
  isHeeding: boolean
  request: Of<'object'>
  writer: Of<'object'>
  context: Of<'object'>
  readonly cookie: string | undefined
  /** Contexts of the program's own that are put around it, by their types. */
  readonly own: Map<unknown, Of<'object'>>
  /** What a function gets that asks for parts of the request. */
  given(to: Located<'function'>): Thing[]
}

export const requests = new WeakMap<Way, Kept>()
export const keptFor = (way: Way): Kept => requests.get(way)!

/** `c.Get("user")`, `ctx.Value(userKey{})`, `ctx.Value(&contextKey{"user"})` */
const keyOf = (key: Thing): unknown =>
  key.is === 'plain' || key.is === 'object' ? said(key) : key.is === 'started' && key.value

/** What a key is called, with the texts that stand in it. */
export function said(key: Thing): string {
  if (key.is === 'plain') return String(key.value)
  if (key.is === 'object')
    return [key.type?.code.name, ...[...key.members.values()].map(textIn)].join(' ').trim()
  const value = key.is === 'started' ? key.value : undefined
  if (value?.is === 'outside') return value.path
  return value?.is === 'object'
    ? [...value.members.values()].flatMap((one) => plainTextOf(one) ?? []).join(' ')
    : ''
}

/** Marks errors, and those that are there because the request is anonymous. */
const wentWrong = '(error)'
export const hasLed = '(anonymous)'

export function madeError(one: Of<'object'>): Thing {
  one.members.set(wentWrong, plain(true))
  // `echo.NewHTTPError(401, "Who?").Wrap(err)`
  for (const name of ['Wrap', 'WithInternal', 'SetInternal'])
    one.members.set(
      name,
      native(() => one),
    )
  return one
}
export const isError = (one: Thing): boolean => one.is === 'object' && one.members.has(wentWrong)

export function keep(way: Way, key: Thing, value: Thing): void {
  keptFor(way).values.set(keyOf(key), way.isForWho ? lacking(value) : value)
}

/** `c.Set("visitor", Visitor{})`, since no cookie was sent: what is left out there is missing. */
function lacking(value: Thing): Thing {
  if (value.is === 'plain' && !value.value) return { ...value, isMissed: true }
  if (value.is !== 'object') return value
  if (isError(value)) value.members.set(hasLed, plain(true))
  return { ...value, reads: (name) => value.reads?.(name) ?? missing }
}

/** Keys of what has nothing to do with people. */
const tellsOther =
  /proto|host|\bip|addr|request_?id|loc(?:ale|ation)|lang|route|path|start|trace|span|log(?!in|ged)/i

export function find(way: Way, key: Thing): Thing {
  const known = keptFor(way).values.get(keyOf(key))
  if (known) return known
  if (!tellsOther.test(said(key))) keptFor(way).isHeeding = true
  const words = `${said(key)} ${way.here?.code.name ?? ''}`
  return showsWho.test(words) && !isForOthers.test(words) ? way.look('user', said(key)) : unknown
}

export const statusIn = (one: Thing | undefined): string | undefined => {
  if (one?.is === 'plain') return /^[1-5]\d\d$/.test(String(one.value)) ? String(one.value) : undefined
  const value = one?.is === 'started' ? one.value : undefined
  return value?.is === 'outside' && /Status/.test(value.path)
    ? statusNamed(value.path.slice(value.path.lastIndexOf('.') + 1))
    : undefined
}

/** `c.JSON(200, Response{Code: 403, Message: "Guests can't do that"})` */
function refusalIn(body: Thing | undefined): string | undefined {
  const parts = body?.is === 'object' ? [...body.members] : []
  return parts
    .flatMap(([name, one]) => (/^(?:code|status)$/i.test(name) ? (statusIn(one) ?? []) : []))
    .find((status) => /^40[13]$/.test(status))
}

/** @param body what is written, which may say that a sign-in is missing, whatever the status */
export function answer(way: Way, status: Thing | undefined, body?: Thing): never {
  const code = refusalIn(body) ?? (status === undefined ? '200' : statusIn(status))
  // `func fail(w http.ResponseWriter, err error)`, with whatever status that has
  const isFailing =
    way.isForWho || (way.incomplete !== undefined && way.isWithin(/err(?:or)?(?![a-z])|^fail/i))
  const isError = code === undefined ? isFailing : code >= '400'
  throw new End(isError || (way.isForWho && refusal.test(wordsIn(body))) ? 'refused' : 'answered', code, body)
}

const leadsToSignIn = /log[-_]?in|sign[-_]?in|\bauth\b/i

export function redirect(way: Way, to: Thing | undefined): never {
  const leads = leadsToSignIn.test(textIn(to) ?? '')
  // After a logout, that is no refusal.
  if (leads && (way.isForWho || !way.isLast)) throw new End('refused', '401')
  // Middleware that has found nobody sends people elsewhere, whatever else it has asked since.
  if (!way.isLast && way.missedAfter !== undefined) throw new End('refused', '401')
  throw new End(way.isForWho && !way.isLast ? 'refused' : 'answered', '302')
}

/** The status of an error that a handler gives back, or that it has collected. */
export function statusOfError(one: Thing): string | undefined {
  if (one.is === 'started') {
    const { value } = one
    const said = value.is === 'object' ? [...value.members.values()] : []
    const path = value.is === 'outside' ? value.path : ''
    const known = said.flatMap(
      (part) =>
        statusIn({ is: 'started', value: part }) ??
        (part.is === 'constant' ? (statusIn(plain(part.value)) ?? []) : []),
    )[0]
    return known ?? (refusal.test(path) ? '401' : statusNamed(path.replace(/^.*\.(?:Err)?/, '')))
  }
  if (one.is === 'list') return one.items.flatMap((part) => statusIn(part) ?? [])[0]
  if (one.is !== 'object') return undefined
  const parts = [...one.members].flatMap(([name, part]) =>
    /^\d$|status|code/i.test(name) ? (statusIn(part) ?? []) : [],
  )
  return parts[0] ?? (refusal.test(`${one.type?.code.name} ${wordsIn(one)}`) ? '401' : undefined)
}

/** A handler gives back what went wrong, or nothing. */
export function endOf(way: Way, given: Thing): End | undefined {
  const one = given.is === 'list' ? (given.items.at(-1) ?? none) : given
  if (way.truthOf(one) ?? (one.is === 'started' && statusOfError(one)))
    return new End('refused', statusOfError(one) ?? (way.isForWho ? '401' : '500'))
  return undefined
}

/** `sessions.Default(c)`, `store.Get(r, "visitor")` */
export function sessionOf(way: Way, cookie?: string): Of<'object'> {
  const read = (key: Thing | undefined): Thing => {
    const name = textIn(key) ?? said(key ?? unknown)
    if (isForOthers.test(name) || /flash|state/i.test(name)) return unknown
    if (cookie) way.signIns.push(signInWithCookie(cookie))
    return way.look('session', name)
  }
  const get = native(([first, second]) => read(second ?? first))
  const names = 'Get GetMulti GetAll GetString GetInt GetInt64 GetBool Exists Has Pop PopString'.split(' ')
  return objectOf({
    ...Object.fromEntries(names.map((name) => [name, get])),
    Values: objectOf({}, (name) => read(plain(name))),
    IsNew: decided(true),
    '...': unknown,
  })
}
