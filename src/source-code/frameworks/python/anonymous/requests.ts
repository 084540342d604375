import type { Parameter } from '../../../code'
import { holes, type Module } from '../../../program/values'
import { End } from '../../../sign-in/anonymous/ends'
import { wordsIn } from '../../../sign-in/anonymous/responses'
import {
  decided,
  type Given,
  isMissing,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Handed, Way } from '../../../sign-in/anonymous/way'
import { foreignBases } from '../django-classes'
import { endpointOf, resolved } from '../route-names'
import { isFormKey, isForOthers, isKey, isOwnHeader, ofRequest, saysAnonymous, showsWho } from '../words'

/** What a function is called with; a visitor is an object that stands for an anonymous user. */
export type Fact = Found | ((way: Way) => Thing)
export type Found = Thing | 'request' | 'scope' | 'visitor'
/** By the names of the function's parameters. */
export type Facts = ReadonlyMap<string, Fact>

export type Answers = (way: Way, value: Thing) => End

export function requestFor(way: Way, given: Facts, answers: Answers): Handed {
  const request = requestOf(way)
  const instanceOf = (fact: Fact | undefined): Thing | undefined => {
    if (fact === 'visitor') return visitorOf(way)
    if (typeof fact === 'function') return fact(way)
    // Somebody who has signed in shows what is asked for.
    if (way.incomplete && fact === missing) return something
    return typeof fact === 'string' ? request : fact
  }
  return {
    request,
    args({ code, scope }, next) {
      noteNobodies(way, request)
      const args: Given = []
      const named = code.parameters.flatMap((one): [string, Thing][] => {
        if (one.rest) return []
        // `if endpoint == 'shop.open': …`
        const endpoint = one.name === 'endpoint' ? endpointIn(way) : undefined
        const handsOn = /^(?:call_next|next|handler|get_response)$/.test(one.name) ? next : undefined
        const thing =
          instanceOf(given.get(one.name)) ??
          endpoint ??
          handsOn ??
          (isRequest(way, one, scope.module) ? request : undefined)
        // Only a plain default is sure: `page: int = Query(1)` comes with the request.
        const isPlain = one.value?.is === 'text' || one.value?.is === 'constant'
        return thing ? [[one.name, thing]] : isPlain ? [] : [[one.name, unknown]]
      })
      args.named = new Map(named)
      return args
    },
    answer: (value) => answers(way, value),
  }
}

/** `request.rights = Rights(None)`: middleware has put it there for somebody of whom nothing is known. */
function noteNobodies(way: Way, request: Of<'object'>): void {
  for (const one of rightsIn(request)) {
    way.nobodies.add(one)
    for (const [name, part] of one.members)
      if (part.is === 'plain' && !part.value) one.members.set(name, { ...part, isMissed: true })
  }
}

export const rightsIn = (request: Thing | undefined): Of<'object'>[] =>
  putInto(request).flatMap(([name, one]) =>
    one.is === 'object' && one.type && (saysMay.test(name) || showsWho(name)) ? [one] : [],
  )
const saysMay = /rights|permission|abilit|privileg|access|visitor|caller/i

/** What middleware has put into a request, or where it keeps more of it. */
export const putInto = (request: Thing | undefined): [string, Thing][] =>
  request?.is === 'object'
    ? [request, request.reads?.('state')].flatMap((one) => (one?.is === 'object' ? [...one.members] : []))
    : []

/** By its name and type; a class of the program's own may build on that: `class ApiRequest(HttpRequest)`. */
function isRequest({ tracer }: Way, { name, type }: Parameter, module: Module): boolean {
  if (!/^_?(?:http_)?req(?:uest)?$/.test(name)) return false
  if (!type) return true
  const meaning = tracer.meanings.of({ type, module })
  const names =
    meaning.is === 'defined' ? foreignBases(tracer, meaning) : type.is === 'named' ? [type.name] : []
  return names.some((one) => /(?:^|\.)(?:Http|WSGI|ASGI)?Request$/.test(one))
}

/** `session.clear()`, `session.permanent = True` */
const isOfAny = /^(?:clear|update|permanent|modified|new|keys|items|values)$/

const looksUp = 'get pop has getlist get_all setdefault get_signed_cookie'.split(' ')

/** `headers['X-Key']`, `headers.get('X-Key', '')` */
function mapOf(read: (name: string, isKnown?: boolean) => Thing): Of<'object'> {
  const get = native(([key, usual]) => {
    const found = read(keyIn(key), textIn(key) !== undefined)
    // What is given in place of a missing credential hangs on that, too.
    return isMissing(found) && usual?.is === 'plain' ? { ...usual, isMissed: true } : found
  })
  // `if 'HTTP_SHOP' not in request.META.keys()`
  const map: Of<'object'> = objectOf(
    { ...Object.fromEntries(looksUp.map((name) => [name, get])), keys: native(() => map) },
    read,
  )
  return map
}

/** The text of a key; of a constant that isn't here, its name: `settings.COOKIE_NAME`. */
export const keyIn = (key: Thing | undefined): string =>
  textIn(key) ?? (key?.is === 'started' && key.value.is === 'outside' ? key.value.path : wordsIn(key))

/** What a request holds; parts that middleware has put there are read by their names, too. */
function requestOf(way: Way): Of<'object'> {
  const headers: Of<'object'> = mapOf((name) => {
    if (name === 'environ') return headers
    const key = name.replace(/^HTTP_/, '').replaceAll('_', '-')
    return name && isOwnHeader(key) ? way.look('header', key) : way.read('header', key)
  })
  const cookies = mapOf((name, isKnown = true) =>
    showsWho(name) ? way.look(isKnown ? 'cookie' : 'session', name) : way.read('cookie', name),
  )
  // An anonymous session holds no data of a user.
  const session = mapOf((name) =>
    isForOthers.test(name) || isOfAny.test(name) ? unknown : way.look('session', name),
  )
  const query = mapOf((name) => (isKey.test(name) ? way.look('query', name) : way.read('query', name)))
  const form = mapOf((name) => (isFormKey.test(name) ? way.look('body', name) : way.read('body', name)))
  const userIn = (name: string): Thing => (showsWho(name) ? way.look('user', name) : unknown)
  const state = mapOf(userIn)
  const parts = { headers, cookies, session, query, form, state }
  const address = () => {
    way.seeRoute()
    const seen = way.tracer.contract.addressSeen('whole')
    // No list of exceptions names the one that a variable stands for here.
    return seen?.is === 'text' ? plain(seen.text.replace(holes, '1')) : unknown
  }
  const request: Of<'object'> = objectOf({ close: hangingUp(way) }, (name) => {
    if (/^(?:path|path_info)$/.test(name)) return address()
    if (name === 'resolver_match') return matchOf(way)
    // The REST framework puts its own around the one of Django.
    if (name === '_request') return request
    if (name === 'endpoint') return endpointIn(way)
    if (name === 'blueprint') {
      const endpoint = textIn(endpointIn(way))
      return endpoint === undefined ? unknown : plain(/^(.*)\./.exec(endpoint)?.[1] ?? null)
    }
    if (name === 'url') return objectOf({ path: address() }, () => unknown)
    if (name === 'type') return plain('http')
    if (name === 'method') return plain(way.tracer.contract.method)
    if (ofRequest.user.test(name)) return visitorOf(way)
    if (ofRequest.none.test(name)) return way.look('header', 'Authorization')
    for (const part of Object.keys(parts) as (keyof typeof parts)[])
      if (ofRequest[part].test(name)) return parts[part]
    // What else is sent matters only where something of it may be missing.
    if (way.incomplete && ofRequest.sent.test(name)) return sentIn(way)
    return userIn(name)
  })
  return request
}

/** `await websocket.close(code=status.WS_1008_POLICY_VIOLATION)` */
const hangingUp = (way: Way): Thing =>
  native((args) => {
    const code = keyIn(args.named?.get('code') ?? args[0])
    throw new End(way.isForWho || /1008|40[013]\b/.test(code) ? 'refused' : 'answered')
  })

/** `request.json['name']`, `(await request.json())['name']` */
export const sentIn = (way: Way): Thing => mapOf((name) => way.read('body', name))

/** `if request.endpoint in OPEN_PAGES: return` */
function endpointIn(way: Way): Thing {
  way.seeRoute()
  const name = endpointOf(way.tracer.contract)
  way.isRouteUnread ||= name === undefined
  return name === undefined ? unknown : plain(name)
}

export function matchOf(way: Way): Thing {
  way.seeRoute()
  return resolved(way.tracer.contract)
}

/** `AnonymousUser()`: what is asked of it is nothing. */
export const visitorOf = (way: Way): Of<'object'> =>
  objectOf({ [visitorSign]: plain(true) }, (name) => {
    const found = way.look('session', name)
    return saysAnonymous.test(name) ? (way.incomplete ? plain(false) : decided(true)) : found
  })
const visitorSign = '__visitor__'
export const isVisitor = (one: Thing | undefined): boolean =>
  one?.is === 'object' && one.members.has(visitorSign)

/** The view that middleware of Django is told of, with what the program has written on it: `view.is_open = True`. */
export const viewWith =
  (signOf: (name: string) => Thing) =>
  (way: Way): Thing =>
    objectOf({ [viewSign]: plain(true) }, (name) => {
      way.seeRoute()
      return signOf(name)
    })
const viewSign = '__wrapped__'
export const isView = (one: Thing): boolean => one.is === 'object' && one.members.has(viewSign)
