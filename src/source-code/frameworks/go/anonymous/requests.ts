/*
 * Models, for one way through a Go program, what handlers and middleware are handed when nobody is
 * signed in, and works out how the request ends from what they did with it. goRequest builds the
 * request, the response writer and one context per framework around a shared Kept record, so a
 * status, an abort or a value left by one handler is there for the next. For each handler, args
 * comes before answer: it matches parameters by their written type and sets the next step and
 * canAnswer, which answer relies on. Reads that would tell who is there go through way.look,
 * ordinary ones through way.read.
 */
import type { Type } from '../../../code'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { errorOf } from '../../../sign-in/anonymous/foreign'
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
} from '../../../sign-in/anonymous/things'
import type { Asked, Handed, Way } from '../../../sign-in/anonymous/way'
import { isForOthers } from '../../../sign-in/names'
import { signInBy } from '../../../sign-in/sign-ins'
import { taggedInput } from '../tagged-inputs'
import {
  answer,
  endOf,
  find,
  type Kept,
  keep,
  keptFor,
  listOf,
  lost,
  none,
  redirect,
  requests,
  said,
  showsWho,
  statusIn,
  statusOfError,
} from './kept'

// An anonymous request as the frameworks of Go hand it to middleware and handlers, and what answers it.

/** Functions that handlers call to learn who is there. */
const looksForToken = /auth(?!or(?!i[sz]))|(?:get|find|extract|read)\w*token/i
/**
 * The wide test: `token`, `page_key` and `signature` pass, `design` doesn't. The narrow one below
 * takes `access_token` and `api_key`, but not `token` alone.
 */
const mayBeToken = /token|jwt|auth|key|secret|session|\bsig|^api$/i
const isToken = /^(?:(?:access|auth)_?token|api(?:_?key)?|auth|jwt)$/i

/** `"X-Key"`, `echo.HeaderAuthorization` */
const headerIn = (name: Thing | undefined): string | undefined =>
  textIn(name) ?? (name && /\.Header([A-Z]\w+)$/.exec(said(name))?.[1]?.replace(/\B(?=[A-Z][a-z])/g, '-'))

/**
 * A name that can't be read as text arrives as undefined and counts as an ordinary read. The same
 * function serves `Get` and a name looked up on the object itself.
 */
function headers(way: Way): Of<'object'> {
  const read = (name: string | undefined): Thing =>
    name !== undefined && showsWho.test(name) && !isForOthers.test(name)
      ? way.look('header', name)
      : way.read('header', name)
  // headerIn also understands constants: `echo.HeaderContentType` becomes `Content-Type`, with a
  // hyphen before each inner capital that a small letter follows.
  const get = native(([name]) => read(headerIn(name)))
  return objectOf(
    { Get: get, Values: get, Peek: get, Set: native(() => unknown), Del: native(() => unknown) },
    read,
  )
}

const query = (way: Way) =>
  native(([name]) => {
    const key = textIn(name)
    // The last handler may have ordinary parameters with such names, so the narrow test holds
    // there unless the running function is named like one that looks for a token. By these
    // patterns `?token=` counts in `getToken`, but not in a last handler `listPosts`.
    const isAsked = !way.isLast || looksForToken.test(way.here?.code.name ?? '')
    const isKey = key !== undefined && (isAsked ? mayBeToken : isToken).test(key) && !isForOthers.test(key)
    return isKey ? way.look('query', key) : way.read('query', key)
  })

// A `client_token` is of whoever has signed in there.
const ofDevice = /client(?![-_]?(?:token|session|auth|jwt))|device|player|unique/i

/**
 * Gives undefined for a cookie that tells nothing of who is there. Callers turn that into unknown
 * values, so that neither its presence nor its absence is claimed.
 */
const cookieOf = (way: Way, name: Thing | undefined): Thing | undefined => {
  const key = textIn(name) ?? keptFor(way).cookie
  if (key === undefined) return way.look('user', 'cookie')
  // The name of the running function is tried along with that of the cookie, so a cookie with a
  // vague name can count through the function that reads it. The two exclusions look at the
  // cookie's name alone: `client_id` is of a device, `client_token` isn't.
  const isHis =
    showsWho.test(`${key} ${way.here?.code.name}`) && !isForOthers.test(key) && !ofDevice.test(key)
  return isHis ? way.look('cookie', key) : undefined
}

const basic = (way: Way): Thing => {
  way.signIns.push(signInBy('basicAuth'))
  // Called for its effect on the way; its result isn't used. The handler gets the three values of
  // Go's `BasicAuth`, the last of them a decided false.
  way.look('user', 'basic')
  return listOf(missing, missing, decided(false))
}

function responseWriter(way: Way): Of<'object'> {
  // The kept record is looked up when something is written, not here: goRequest makes this writer
  // before it registers the record, and the status may be set in between.
  const write = native(([body]) => answer(way, keptFor(way).status, body))
  // Held from `Header().Set("Location", "/login")` until `WriteHeader`, which then redirects,
  // whatever status it is given. `Header()` makes a new object on each call, but they all share
  // this variable through `set`.
  let location: Thing | undefined
  // Where way.isForWho holds, a `WWW-Authenticate` header ends the request by a throw, so the rest
  // of the handler isn't run.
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
  // Has no members of its own: each name asked of it becomes a read of the body, for files and
  // values alike.
  const parts = objectOf({}, (name) => way.read('body', name))
  return objectOf({ File: parts, Value: parts, RemoveAll: native(() => none) })
}

function httpRequest(way: Way, { method, path }: Asked, context: Thing): Of<'object'> {
  // Reading the address tells the way that the handler looks at its route, even where the path is
  // known. An empty path is given as `/`.
  const address = () => {
    way.seeRoute()
    return path === anyPath ? something : plain(path || '/')
  }
  // `Path`, `RawPath` and `String()` all give the same address, without a query. Other fields,
  // such as `RawQuery`, stay unknown.
  const url = objectOf(
    { Query: native(() => objectOf({ Get: query(way), Has: query(way), '...': unknown })) },
    (name) => (/^(?:Raw)?Path$/.test(name) ? address() : name === 'String' ? native(address) : unknown),
  )
  // One object for the whole request: isAside compares arguments with it by identity.
  const header = headers(way)
  // `WithContext` and `Clone` give this same object back. Nothing gets lost by that, since values
  // are kept in the shared record and not in a context.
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
        // In net/http there are three results, file, header and error; the contexts of frameworks
        // give two.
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
  // `c.Request` is a field in Gin and a method elsewhere, which is why it is wrapped in a native
  // below.
  const isGin = name.startsWith('gin')
  // Goes through the URL of the request, so that reading the path here is noted as a look at the
  // route, too.
  const path = native(() => way.member(request.members.get('URL')!, 'Path'))
  // Gives the pattern, such as `/orders/:id`, where `path` gives the address that was asked for.
  const route = native(() => {
    way.seeRoute()
    return asked.path === anyPath ? something : plain(asked.route || '/')
  })
  const made: Of<'object'> = objectOf({
    Request: isGin ? request : native(() => request),
    Writer: writer,
    Response: native(() => writer),
    ResponseWriter: native(() => writer),
    Method: native(() => plain(asked.method)),
    // In Echo, that is the path of the route.
    Path: name.startsWith('echo') ? route : path,
    FullPath: route,
    OriginalURL: path,
    Context: native(() => kept.context),
    UserContext: native(() => kept.context),
    SetRequest: native(() => unknown),
    Next: native(() => way.call(kept.next, [])),
    // `c.Copy().Get("user")`
    Copy: native(() => made),
    Status: native(([status = unknown]) => {
      // Nothing ends here: in `c.Status(404).JSON(problem)` it is `JSON` that answers, with the
      // status kept now. If nothing is written, answer reads it once the handler is through.
      kept.status = status
      return made
    }),
    ...sentWith(way),
    ...keptWith(way, name, kept),
    ...answeredWith(way, name, kept),
    '...': unknown,
  })
  return made
}

/** What was sent with a request, as the context of a framework gives it. */
const sentWith = (way: Way): Record<string, Thing> => ({
  ...each(queries, query(way)),
  // `if token, ok := c.GetQuery(onceToken); ok { … }`: middleware meets a request that was sent without one.
  GetQuery: native(([key]) => {
    const found = way.call(query(way), [key ?? unknown])
    // A missing key gives a decided false. Any other gives a plain false in middleware, but
    // unknown in the last handler, where it may well have been sent.
    return listOf(found, isMissing(found) ? decided(false) : way.isLast ? unknown : plain(false))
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
})

/** What middleware keeps in a context for the next: `c.Set("user", user)`. In some frameworks, `Get` reads a header. */
function keptWith(way: Way, framework: string, { request }: Kept): Record<string, Thing> {
  const isGin = framework.startsWith('gin')
  const isEcho = framework.startsWith('echo')
  const header = way.member(request.members.get('Header')!, 'Get')
  // Serves both forms of Fiber's `Locals`: with a second argument it keeps that and gives it back,
  // without one it finds what was kept. A null that is handed over is an object here, so it is
  // kept as well.
  const value = native(([key = unknown, set]) => {
    if (set) keep(way, key, set)
    return set ?? find(way, key)
  })
  const found = native(([key = unknown]) => {
    const one = find(way, key)
    return listOf(one, isMissing(one) ? decided(false) : unknown)
  })
  // `Get` has three meanings: in Gin the value and whether it was there, in Echo the value alone,
  // and otherwise a header of the request.
  return {
    ...each('Value Locals GetString GetInt GetInt64 GetUint GetUint64 GetBool'.split(' '), value),
    GetHeader: header,
    Get: isGin ? found : isEcho ? value : header,
    MustGet: native(([key = unknown]) => {
      const found = find(way, key)
      if (!isMissing(found)) return found
      // Gin panics when the key isn't there, so the handler is left by a throw. The way has to be
      // told before that.
      way.miss()
      throw new Thrown(errorOf('unauthorized', [plain(401)]))
    }),
    Set: native(([key = unknown, set = unknown]) => {
      // Elsewhere `Set` names a header of the response, as in Fiber. Keeping that would let
      // `Locals` find it as a value.
      if (isGin || isEcho) keep(way, key, set)
      return unknown
    }),
  }
}

/** What ends a request. */
function answeredWith(way: Way, framework: string, kept: Kept): Record<string, Thing> {
  // `c.JSON(200, user)` in Gin and Echo brings its status along, while `c.JSON(user)` in Fiber
  // goes out with the one kept before.
  const answerWith = native(([status, body]) => answer(way, status, body))
  const send = native(([body]) => answer(way, kept.status, body))
  return {
    ...each(writers, /^(?:gin|echo)/.test(framework) ? answerWith : send),
    ...each(sent, send),
    ...each(ends, answerWith),
    Redirect: native((args) =>
      redirect(
        way,
        args.find((one) => typeof textIn(one) === 'string'),
      ),
    ),
    Abort: native(() => {
      // Only a flag: a handler of Gin runs on after `Abort`, and answer looks at the flag when it
      // is through.
      kept.isAborted = true
      return unknown
    }),
    IsAborted: native(() => plain(kept.isAborted)),
    Error: native(([error = unknown]) => {
      // A status that was set before stays: after 404, an error changes nothing. Without one, the
      // error's own status comes first, then 401 or 500.
      kept.status ??= plain(Number(statusOfError(error) ?? (way.isForWho ? 401 : 500)))
      return unknown
    }),
  }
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
/**
 * Keyed by the type object itself, and weakly, so an entry goes when its type does. A type changed
 * after its first use would still give the old text.
 */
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
    // Matches parameters as args does, but without tagged inputs. partFor is declared further
    // down, so this may run only once goRequest has got past it.
    given: (to) =>
      to.code.parameters.map(({ type }, at) => partFor(written(type)) ?? kept.carried?.[at] ?? unknown),
  }
  requests.set(way, kept)
  const handed = new Map<string, Thing>()
  let isGin = false
  let canAnswer = true
  // The tests search the whole written type, and the first match wins: a type that mentions both
  // the writer and the request gives the writer.
  const partFor = (said: string): Thing | undefined => {
    if (said.includes('"http.ResponseWriter"')) return writer
    if (said.includes('"http.Request"')) return request
    // A pointer to one is of another package: `func(ctx *context.Context) error`
    if (said.includes('"context.Context"') && !said.includes('"nullable"')) return context
    if (/"(?:http|echo)\.Handler(?:Func)?"/.test(said)) return kept.next
    const [, name] = ofFramework.exec(said) ?? []
    if (!name) return undefined
    // A side effect that answer depends on: one parameter with a context of Gin or Iris is enough,
    // and it isn't taken back for this request.
    isGin ||= /^(?:gin|iris)/.test(name)
    // One context per framework and request, so that handlers meet the same object and not a copy.
    const own = handed.get(name) ?? frameworkContext(way, asked, name, kept)
    handed.set(name, own)
    way.requests.add(own)
    // Where middleware has passed on a context of the program's own, the next handler gets that
    // instead of the bare one.
    return kept.carried?.find(isOwn) ?? own
  }
  way.requests.add(writer)
  return {
    request,
    args(to, next) {
      // Set before the parameters are matched, since one of type `http.Handler` is given kept.next
      // itself. What is handed to it reaches the next handler through kept.carried, by position,
      // and not as arguments of the call.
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
      // Decided before gaps are filled with unknown: a function that got nothing but the request,
      // the plain context or unmatched parameters has no means to answer, so answer lets the
      // request go on.
      canAnswer = given.some((one) => one && one !== request && one !== context)
      return given.map((one) => one ?? unknown)
    },
    answer(given) {
      // An abort outweighs whatever the handler returned. The kept status is used if it can be
      // read.
      if (kept.isAborted)
        return new End('refused', statusIn(kept.status) ?? (way.isForWho ? '401' : undefined))
      // `func paginate(next http.Handler) http.Handler { return next }`
      // `hlog.AccessHandler(func(r *http.Request, status int) { … })` stands before none.
      if (!way.isLast && !canAnswer) way.call(kept.next, [])
      // `return http.HandlerFunc(…)`: the function given back is run for what it does to the
      // writer; its own result isn't looked at.
      if (given.is === 'function' || given.is === 'native') way.call(given, [writer, request])
      const end = isGin ? undefined : endOf(way, given)
      // Handlers of Gin form a chain: the next one runs unless one aborts.
      if (!end && isGin && !way.isLast) way.call(kept.next, [])
      // Read only now, since the next handler, which may just have run, can have set it.
      const code = statusIn(kept.status)
      // `return c.unauthorized(ctx, err)`, where that can't be read
      if (!end && !isGin && !way.isLast && way.isForWho) return new End('refused', '401')
      // Codes are compared as text, which works for three digits: `404` is refused, `204`
      // answered. Without an end or a code, undefined says that nothing is known of how it ended.
      return end ?? (code ? new End(code >= '400' ? 'refused' : 'answered', code) : undefined)
    },
  }
}
