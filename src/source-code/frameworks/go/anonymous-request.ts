import type { Type } from '../../code'
import { type Located, plainTextOf } from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { wordsIn } from '../../sign-in/anonymous/responses'
import {
  decided,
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
} from '../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../sign-in/anonymous/way'
import { isForOthers } from '../../sign-in/names'
import { refusal } from '../../sign-in/refusing'
import { signInBy, signInWithCookie } from '../../sign-in/sign-ins'
import { statusNamed } from '../status'
import { taggedInput } from './tagged-inputs'

// An anonymous request as the frameworks of Go hand it to middleware and handlers, and what answers it.

/** An error that is there because the request shows nothing of who sends it. */
export const lost: Thing = { is: 'unknown', isThere: true, isMissed: true }
const none = plain(null)
export const listOf = (...items: Thing[]): Thing => ({ is: 'list', items })

/** What is looked up by such a name shows who sends a request. */
export const showsWho =
  /auth(?!or(?!i[sz]))|token|jwt|session|\bsid\b|user(?!_?agent)|\buid|claims|account|identity|principal|permission|\badmin|\brole|member|viewer|api[-_]?key|(?<!idempotency|cache)-key\b|secret|signature|bearer/i
/** Functions that handlers call to learn who is there. */
const looksForToken = /auth(?!or(?!i[sz]))|(?:get|find|extract|read)\w*token/i
const mayBeToken = /token|jwt|auth|key|secret|session|\bsig|^api$/i
const isToken = /^(?:(?:access|auth)_?token|api(?:_?key)?|auth|jwt)$/i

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

const requests = new WeakMap<Way, Kept>()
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
function endOf(way: Way, given: Thing): End | undefined {
  const one = given.is === 'list' ? (given.items.at(-1) ?? none) : given
  if (way.truthOf(one) ?? (one.is === 'started' && statusOfError(one)))
    return new End('refused', statusOfError(one) ?? (way.isForWho ? '401' : '500'))
  return undefined
}

/** `"X-Key"`, `echo.HeaderAuthorization` */
const headerIn = (name: Thing | undefined): string | undefined =>
  textIn(name) ?? (name && /\.Header([A-Z]\w+)$/.exec(said(name))?.[1]?.replace(/\B(?=[A-Z][a-z])/g, '-'))

function headers(way: Way): Of<'object'> {
  const read = (name: string | undefined): Thing =>
    name !== undefined && showsWho.test(name) && !isForOthers.test(name)
      ? way.look('header', name)
      : way.read('header', name)
  const get = native(([name]) => read(headerIn(name)))
  return objectOf(
    { Get: get, Values: get, Peek: get, Set: native(() => unknown), Del: native(() => unknown) },
    read,
  )
}

const query = (way: Way) =>
  native(([name]) => {
    const key = textIn(name)
    const isAsked = !way.isLast || looksForToken.test(way.here?.code.name ?? '')
    const isKey = key !== undefined && (isAsked ? mayBeToken : isToken).test(key) && !isForOthers.test(key)
    return isKey ? way.look('query', key) : way.read('query', key)
  })

// A `client_token` is of whoever has signed in there.
const ofDevice = /client(?![-_]?(?:token|session|auth|jwt))|device|player|unique/i

const cookieOf = (way: Way, name: Thing | undefined): Thing | undefined => {
  const key = textIn(name) ?? keptFor(way).cookie
  if (key === undefined) return way.look('user', 'cookie')
  const isHis =
    showsWho.test(`${key} ${way.here?.code.name}`) && !isForOthers.test(key) && !ofDevice.test(key)
  return isHis ? way.look('cookie', key) : undefined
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

const basic = (way: Way): Thing => {
  way.signIns.push(signInBy('basicAuth'))
  way.look('user', 'basic')
  return listOf(missing, missing, decided(false))
}

function responseWriter(way: Way): Of<'object'> {
  const write = native(([body]) => answer(way, keptFor(way).status, body))
  let location: Thing | undefined
  const set = native(([name, value]) => {
    if (textIn(name) === 'Location') location = value
    // Other code may write the error that goes with it: `requests.Fail(r, tokenRequired)`
    if (way.isForWho && /^www-authenticate$/i.test(textIn(name) ?? '')) throw new End('refused', '401')
    return unknown
  })
  return objectOf({
    Header: native(() => objectOf({ Set: set, Add: set, '...': unknown })),
    WriteHeader: native(([status = unknown]) => (location ? redirect(way, location) : answer(way, status))),
    Write: write,
    WriteString: write,
    '...': unknown,
  })
}

/** Stands for an address that we know nothing of. */
export const anyPath = 'any'

/** `form.File["photos"]`, `form.Value["title"]` */
function multipartForm(way: Way): Of<'object'> {
  const parts = objectOf({}, (name) => way.read('body', name))
  return objectOf({ File: parts, Value: parts, RemoveAll: native(() => none) })
}

function httpRequest(way: Way, { method, path }: Asked, context: Thing): Of<'object'> {
  const address = () => {
    way.seeRoute()
    return path === anyPath ? something : plain(path || '/')
  }
  const url = objectOf(
    { Query: native(() => objectOf({ Get: query(way), Has: query(way), '...': unknown })) },
    (name) => (/^(?:Raw)?Path$/.test(name) ? address() : name === 'String' ? native(address) : unknown),
  )
  const header = headers(way)
  const request: Of<'object'> = objectOf(
    {
      Header: header,
      URL: url,
      Method: plain(method),
      Cookie: native(([name]) => {
        const found = cookieOf(way, name)
        return found ? listOf(found, lost) : listOf(unknown, unknown)
      }),
      Cookies: native(() => listOf()),
      FormFile: native(([name]) => {
        const found = way.read('body', textIn(name))
        return isMissing(found) ? listOf(missing, missing, lost) : listOf(unknown, unknown, unknown)
      }),
      MultipartForm: multipartForm(way),
      FormValue: query(way),
      PostFormValue: query(way),
      Form: objectOf({ Get: query(way), Has: query(way), '...': unknown }),
      BasicAuth: native(() => basic(way)),
      Context: native(() => context),
      WithContext: native(() => request),
      Clone: native(() => request),
    },
    (name) => (name === 'RequestURI' ? address() : unknown),
  )
  return request
}

const writers =
  'JSON IndentedJSON PureJSON SecureJSON AsciiJSON JSONPretty XML YAML String HTML HTMLBlob Render Data Blob JSONBlob Stream DataFromReader ProtoBuf Negotiate'.split(
    ' ',
  )
const sent =
  'SendString Send SendFile SendStream File Attachment Inline FileAttachment FileFromFS Download Stream SSEvent'.split(
    ' ',
  )
const ends = ['AbortWithStatus', 'AbortWithStatusJSON', 'AbortWithError', 'NoContent', 'SendStatus']
const queries = ['Query', 'DefaultQuery', 'QueryParam', 'FormValue', 'PostForm']
/** A context is made for each way through the program: methods that do the same share what does it. */
const each = <Does>(names: readonly string[], does: Does): Record<string, Does> =>
  Object.fromEntries(names.map((name) => [name, does]))

/** What the contexts of frameworks have in common, and where they differ. */
function frameworkContext(way: Way, asked: Asked, name: string, kept: Kept): Of<'object'> {
  const { request, writer } = kept
  const isGin = name.startsWith('gin')
  const isEcho = name.startsWith('echo')
  const goOn = native(() => way.call(kept.next, []))
  const value = native(([key = unknown, set]) => {
    if (set) keep(way, key, set)
    return set ?? find(way, key)
  })
  const route = native(() => {
    way.seeRoute()
    return asked.path === anyPath ? something : plain(asked.route || '/')
  })
  const header = way.member(request.members.get('Header')!, 'Get')
  const answerWith = native(([status, body]) => answer(way, status, body))
  const send = native(([body]) => answer(way, kept.status, body))
  const made: Of<'object'> = objectOf({
    ...each(writers, isGin || isEcho ? answerWith : send),
    ...each(sent, send),
    Request: isGin ? request : native(() => request),
    Writer: writer,
    Response: native(() => writer),
    ResponseWriter: native(() => writer),
    GetHeader: header,
    Get: isGin
      ? native(([key = unknown]) => {
          const found = find(way, key)
          return listOf(found, isMissing(found) ? decided(false) : unknown)
        })
      : isEcho
        ? value
        : header,
    MustGet: native(([key = unknown]) => {
      const found = find(way, key)
      if (!isMissing(found)) return found
      way.miss()
      throw new Thrown(errorOf('unauthorized', [plain(401)]))
    }),
    Value: value,
    Locals: value,
    Set: native(([key = unknown, set = unknown]) => {
      if (isGin || isEcho) keep(way, key, set)
      return unknown
    }),
    Cookie: native(([one]) => {
      const found = cookieOf(way, one)
      return found ? listOf(found, lost) : listOf(unknown, unknown)
    }),
    Cookies: native(([one]) => cookieOf(way, one) ?? unknown),
    FormFile: native(([name]) => {
      const found = way.read('body', textIn(name))
      return isMissing(found) ? listOf(missing, lost) : listOf(unknown, unknown)
    }),
    MultipartForm: native(() => listOf(multipartForm(way), none)),
    ...each(queries, query(way)),
    // `if token, ok := c.GetQuery(onceToken); ok { … }`: middleware meets a request that was sent without one.
    GetQuery: native(([key]) => {
      const found = way.call(query(way), [key ?? unknown])
      return listOf(found, isMissing(found) ? decided(false) : way.isLast ? unknown : plain(false))
    }),
    Next: goOn,
    Method: native(() => plain(asked.method)),
    // In Echo, that is the path of the route.
    Path: isEcho ? route : native(() => way.member(request.members.get('URL')!, 'Path')),
    FullPath: route,
    OriginalURL: native(() => way.member(request.members.get('URL')!, 'Path')),
    Context: native(() => kept.context),
    UserContext: native(() => kept.context),
    SetRequest: native(() => unknown),
    Abort: native(() => {
      kept.isAborted = true
      return unknown
    }),
    IsAborted: native(() => plain(kept.isAborted)),
    Error: native(([error = unknown]) => {
      kept.status ??= plain(Number(statusOfError(error) ?? (way.isForWho ? 401 : 500)))
      return unknown
    }),
    ...each(ends, answerWith),
    Status: native(([status = unknown]) => {
      kept.status = status
      return made
    }),
    Redirect: native((args) =>
      redirect(
        way,
        args.find((one) => typeof textIn(one) === 'string'),
      ),
    ),
    '...': unknown,
  })
  for (const one of 'GetString GetInt GetInt64 GetUint GetUint64 GetBool'.split(' '))
    made.members.set(one, value)
  // `c.Copy().Get("user")`
  made.members.set(
    'Copy',
    native(() => made),
  )
  return made
}

const ofFramework = /"((?:gin|echo|iris)\.Context|fiber\.Ctx)"/

/** Something of a type of the program's own, made for this request. */
const isOwn = (one: Thing): boolean => one.is === 'object' && one.type !== undefined

/** What stands in a type: asked on each execution path anew. */
export function written(type: Type | undefined): string {
  if (!type) return ''
  const said = known.get(type) ?? JSON.stringify(type)
  known.set(type, said)
  return said
}
const known = new WeakMap<Type, string>()

/** @param cookie the only one that the program reads, where its name is a setting */
export function goRequest(way: Way, asked: Asked, cookie?: string): Handed {
  const context: Of<'object'> = objectOf({
    Value: native(([key = unknown]) => find(way, key)),
    '...': unknown,
  })
  const writer = responseWriter(way)
  const request = httpRequest(way, asked, context)
  const kept: Kept = {
    next: unknown,
    values: new Map(),
    status: undefined,
    isAborted: false,
    isHeeding: false,
    request,
    writer,
    context,
    cookie,
    own: new Map(),
    given: (to) =>
      to.code.parameters.map(({ type }, at) => partFor(written(type)) ?? kept.carried?.[at] ?? unknown),
  }
  requests.set(way, kept)
  const handed = new Map<string, Thing>()
  let isGin = false
  let canAnswer = true
  const partFor = (said: string): Thing | undefined => {
    if (said.includes('"http.ResponseWriter"')) return writer
    if (said.includes('"http.Request"')) return request
    // A pointer to one is of another package: `func(ctx *context.Context) error`
    if (said.includes('"context.Context"') && !said.includes('"nullable"')) return context
    if (/"(?:http|echo)\.Handler(?:Func)?"/.test(said)) return kept.next
    const [, name] = ofFramework.exec(said) ?? []
    if (!name) return undefined
    isGin ||= /^(?:gin|iris)/.test(name)
    const own = handed.get(name) ?? frameworkContext(way, asked, name, kept)
    handed.set(name, own)
    way.requests.add(own)
    return kept.carried?.find(isOwn) ?? own
  }
  way.requests.add(writer)
  return {
    request,
    args(to, next) {
      kept.next = native((handed) => {
        // `next(&Context{Context: c})`, `next(services, &Context{Context: c})`
        if (handed.some(isOwn)) kept.carried = handed
        return way.call(next, [])
      })
      const given = to.code.parameters.map(
        ({ type }, at) =>
          partFor(written(type)) ??
          kept.carried?.[at] ??
          (type && taggedInput(way, { type, module: to.scope.module }, request)),
      )
      canAnswer = given.some((one) => one && one !== request && one !== context)
      return given.map((one) => one ?? unknown)
    },
    answer(given) {
      if (kept.isAborted)
        return new End('refused', statusIn(kept.status) ?? (way.isForWho ? '401' : undefined))
      // `func paginate(next http.Handler) http.Handler { return next }`
      // `hlog.AccessHandler(func(r *http.Request, status int) { … })` stands before none.
      if (!way.isLast && !canAnswer) way.call(kept.next, [])
      if (given.is === 'function' || given.is === 'native') way.call(given, [writer, request])
      const end = isGin ? undefined : endOf(way, given)
      // Handlers of Gin form a chain: the next one runs unless one aborts.
      if (!end && isGin && !way.isLast) way.call(kept.next, [])
      const code = statusIn(kept.status)
      // `return c.unauthorized(ctx, err)`, where that can't be read
      if (!end && !isGin && !way.isLast && way.isForWho) return new End('refused', '401')
      return end ?? (code ? new End(code >= '400' ? 'refused' : 'answered', code) : undefined)
    },
  }
}
