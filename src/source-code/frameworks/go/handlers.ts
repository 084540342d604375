/*
 * Gives the knowledge of `net/http` that frameworks build on: what calls and members of writers,
 * requests and handler chains mean for the contract of an operation. As the code of a handler is
 * followed, calls on the writer add replies, and calls on the request add parameters, bodies and
 * sign-ins. What one call finds out for a later one travels in the `data` of an `outside` value,
 * as from `json.NewEncoder` to `Encode`. Since everything is noted on one contract per tracer, the
 * order of calls matters in places, such as a header that is set before it is read.
 */
import { STATUS_CODES } from 'node:http'
import { readInto } from '../../libraries/go'
import { formType } from '../../program/contract'
import { fieldsIn } from '../../program/meanings'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import {
  allOf,
  list,
  membersOf,
  mostChoices,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, markOf, string } from '../../types/basics'
import { statusesOf, statusOf } from '../status'
import { copied, encode, page, streams, upgraded, written, writtenByOthers } from './answers'
import { boundParameters } from './bound-parameters'
import {
  bindFields,
  decodedForm,
  form,
  formValue,
  openFormFile,
  partNamed,
  partsOfForm,
  takesForm,
  wholeForm,
} from './forms'
import { negroni } from './negroni'
import { isWriter, nextHandler, passOn } from './own-chains'
import { packagedHandlers } from './packaged'
import { packagedGuards, packagedMembers } from './packaged-guards'
import { itself, readdressed, request, routerIn, serve, serveWith, stripped, writer } from './served'

// What the frameworks of Go have in common: handlers get a writer and a request, or one context that has both.

/** `alice.New(log, signedIn).Then(list)`, `chi.Chain(signedIn).HandlerFunc(list)`: each stands before those after it. */
const chain = 'alice.Chain'
/**
 * With `isNew` the chain starts empty, whatever it is called on; otherwise it goes on from the
 * handlers kept in `data`. Lists among the arguments are spread, so `Append(a, b)` and
 * `Extend(list)` can share this.
 */
const chained =
  (isNew = false): Native =>
  ({ self, args }) => {
    const before = !isNew && self?.is === 'outside' ? ((self.data as Value[] | undefined) ?? []) : []
    // A new value instead of a longer old one: two chains that extend the same base don't see each
    // other's handlers.
    return outside(chain, {
      data: [...before, ...args.flatMap((one) => (one.is === 'list' ? one.items : [one]))],
    })
  }
/**
 * Around a plain handler, the result is a list of what comes before it and then itself:
 * `alice.New(a, b).Then(list)` gives `a, b, list`. Around a router, the functions are called from
 * the last to the first, `b(router)` and then `a` with the result. If one returns something that
 * is no router, `next` is kept, so that the routes aren't lost on the way.
 */
const ended: Native = ({ tracer, self, args: [handler = unknown], module }) => {
  const all = self?.is === 'outside' ? ((self.data as Value[] | undefined) ?? []) : []
  if (!routerIn(tracer, handler)) return list([...all, handler])
  return all.reduceRight((next, one) => {
    const made = tracer.call(one, [next], module)
    return routerIn(tracer, made) ? made : next
  }, handler)
}

/** `r.Header.Set("user", name)` tells later handlers something; whatever a client sends there is lost. */
const isOwn = ({ tracer, args }: Call): boolean =>
  tracer.contract.ownHeaders.has(plainTextOf(args[0])?.toLowerCase() ?? '')

/** `r.Cookie("visitor")` gives more than its value. */
const cookiePath = 'http.Cookie'
/**
 * The pair stands for the cookie and an error. The input itself waits in `data` until the member
 * `Value` hands it out.
 */
export const cookie: Native = (call) =>
  list([outside(cookiePath, { data: partNamed('cookie')(call) }), unknown])

/**
 * Fits `http.Request`, `gin.Context`, `fiber.Ctx` and a bare `Context`, but not longer names such
 * as `app.RequestContext`.
 */
const holdsRequest = /^(?:http\.Request|(?:\w+\.)?(?:Context|Ctx))$/
const typeNameOf = (value: Value): string => {
  const one = oneOf(value)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  return typed?.type.is === 'named' ? typed.type.name : ''
}

/** `c`, `app.With(c).Checked()` */
function holdsRequestIn(value: Value | undefined, depth = 0): boolean {
  // Looks at the value, then at the arguments and the receiver of the call it came from, so
  // `app.With(c).Checked()` is traced back to `c`. The depth ends the search in long chains of
  // calls.
  const one = oneOf(value)
  if (holdsRequest.test(one.is === 'outside' ? one.path : typeNameOf(one))) return true
  return (
    one.is === 'outside' &&
    depth < 8 &&
    ((one.args ?? []).some((arg) => holdsRequestIn(arg, depth + 1)) || holdsRequestIn(one.self, depth + 1))
  )
}

/** `httpjson.Decode(r, &order)`: whatever package reads a request into something, that says what it is. */
const readByOthers: Native = (call) => {
  const { tracer, args, self } = call
  const { contract } = tracer
  // If no argument is the request, this is -1 and the search for a target below starts at the
  // first argument; that counts only if the receiver holds the request.
  const from = args.findIndex((one) => holdsRequest.test(one.is === 'outside' ? one.path : typeNameOf(one)))
  const into = args.slice(from + 1).find((one) => /^(?:instance|object)$/.test(oneOf(one).is))
  // A body that is known already wins: what was read before isn't replaced by a guess from a later
  // call.
  if ((from < 0 && !holdsRequestIn(self)) || !into || contract.bodyTypes.size > 0) return undefined
  for (const [tag, place] of places) bindFields(call, into, tag, contract[place])
  // Without a form, fields tagged `form` or `query` can only come from the address, so they become
  // query parameters and no body is noted.
  if (!takesForm(contract)) {
    for (const tag of ['form', 'query']) bindFields(call, into, tag, contract.query)
    return undefined
  }
  // A struct of which all comes with the address has nothing for a body.
  if (!isOfAddress(tracer, into)) readInto({ is: 'input', input: contract.bodyAs('application/json') }, into)
  return unknown
}

/**
 * Which tag of a field belongs to which part of the contract; two tags mean the path, as
 * frameworks differ in the word.
 */
const places = [
  ['uri', 'path'],
  ['param', 'path'],
  ['header', 'header'],
] as const

function isOfAddress({ meanings }: Call['tracer'], into: Value): boolean {
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const fields = (typed && fieldsIn(meanings.of(typed))) ?? []
  // A struct with `uri:"id"` alone is of the address; one more field with a `json` tag, or with
  // neither tag, gives it a body. No known fields count as a body, too, since `every` would be
  // true of an empty list.
  return fields.length > 0 && fields.every((field) => markOf(field, 'uri', 'param') && !markOf(field, 'json'))
}

export const setHeader: Native = ({ tracer, args }) => {
  const [name, value] = args.map(plainTextOf)
  // `text/html; charset=utf-8` is kept as `text/html`. A value that can't be read clears what was
  // set before, rather than leaving a type that no longer holds.
  if (name?.toLowerCase() === 'content-type') tracer.contract.mediaType = value?.split(';')[0]?.trim()
  return unknown
}

/** `return echo.ErrNotFound` */
export const errorsOf = (framework: string): Knowledge['members'] =>
  Object.fromEntries(
    Object.entries(STATUS_CODES).flatMap(([code, phrase = '']) =>
      code < '400'
        ? []
        : [[`${framework}.Err${phrase.replace(/\W/g, '')}`, () => object([['status', text(code)]])]],
    ),
  )

/** `http.MethodPost`, `echo.POST` */
const methodNames = Object.fromEntries(
  'Get Post Put Patch Delete Head Options'.split(' ').flatMap((name) => {
    const method = () => text(name.toUpperCase())
    // `Get` becomes `http.MethodGet`, `fiber.MethodGet` and `echo.GET`, all of them the text
    // `GET`.
    return [`http.Method${name}`, `fiber.Method${name}`, `echo.${name.toUpperCase()}`].map((one) => [
      one,
      method,
    ])
  }),
)

/** `echo.HeaderAuthorization`, `fiber.HeaderXRequestID` */
const headerNames = Object.fromEntries(
  'Authorization Cookie Accept Content-Type Origin'.split(' ').flatMap((name) => {
    const header = () => text(name)
    // Go names have no hyphen: `Content-Type` is found as `echo.HeaderContentType`, while its text
    // keeps the hyphen.
    return ['echo', 'fiber'].map((one) => [`${one}.Header${name.replace('-', '')}`, header])
  }),
)

/** `echo.MIMEApplicationJSON`, `gin.MIMEJSON` */
const mediaTypes = Object.fromEntries(
  Object.entries({
    'application/json': 'echo.MIMEApplicationJSON fiber.MIMEApplicationJSON gin.MIMEJSON',
    'application/xml': 'echo.MIMEApplicationXML fiber.MIMEApplicationXML gin.MIMEXML',
    'text/html': 'echo.MIMETextHTML fiber.MIMETextHTML gin.MIMEHTML',
    'text/plain': 'echo.MIMETextPlain fiber.MIMETextPlain gin.MIMEPlain',
  }).flatMap(([type, names]) => names.split(' ').map((name) => [name, () => text(type)])),
)

/** `net/http`, which all the others stand on. */
export const httpKnowledge: Knowledge = {
  calls: {
    ...methodsOf([writer], {
      WriteHeader: ({ tracer, args }) => {
        // One call may have several statuses, as when a variable is set in branches: the first is
        // the answer, and the rest are handed on as alternatives.
        const [status, ...others] = statusesOf(args[0])
        // Of so many, the one that it ends with may have been left out.
        const isOfErrors = [status, ...others].every((one) => one && /^[45]/.test(one))
        // `mostChoices` is the limit here: a value with that many choices may have had more. If
        // all that are known are errors, no gap is noted; an unknown status makes `isOfErrors`
        // false.
        if (allOf(args[0]).length >= mostChoices && !isOfErrors) tracer.contract.gaps.add('response-unknown')
        // `w.WriteHeader(err.Status())`
        tracer.contract.answers(status ?? 'default', others)
        return unknown
      },
      write: writtenByOthers,
      ...each('Write WriteString', written),
      // `w.Header().Set(...)` thus arrives at `http.Header.Set` and says something of the reply,
      // while `r.Header.Set` has an entry of its own below.
      Header: () => outside('http.Header'),
    }),
    ...each('http.Header.Set http.Header.Add', setHeader),
    'json.NewEncoder': ({ args }) => outside('json.Encoder', { data: args[0] }),
    'json.Encoder.Encode': encode,
    'json.Encoder.SetIndent': () => unknown,
    ...each('fmt.Fprintf fmt.Fprint fmt.Fprintln io.WriteString', ((call) => {
      // The writer is taken off, so that `written` sees the same arguments as for `w.Write`.
      // Printing to anything else is no reply.
      const [to, ...args] = call.args
      return isWriter(to) ? written({ ...call, args }) : unknown
    }) as Native),
    'http.Error': ({ tracer, args }) => {
      // The status is the third argument of `http.Error(w, text, status)`. Each one that it may be
      // gets a reply of its own, and 500 stands in where none is known.
      const known = statusesOf(args[2])
      for (const status of known.length > 0 ? known : ['500'])
        tracer.contract.reply({ status, schema: { type: 'string' }, mediaType: 'text/plain' })
      return unknown
    },
    'http.SetCookie': () => unknown,
    'http.RedirectHandler': ({ args }) =>
      outside('http.RedirectHandler()', { data: statusOf(args[1]) ?? '302' }),
    'http.RedirectHandler()': ({ tracer, data }) => {
      // The status was put into `data` when the handler was made, since the request that it
      // answers brings none.
      tracer.contract.reply({ status: String(data) })
      return unknown
    },
    ...each('http.TimeoutHandler http.MaxBytesHandler http.AllowQuerySemicolons', itself),
    // What is asked of another server has the same type as what this one is asked.
    ...each('http.NewRequest http.NewRequestWithContext', () =>
      list([outside('http.OutgoingRequest', { data: true }), unknown]),
    ),
    'http.NotFound': ({ tracer }) => {
      tracer.contract.reply({ status: '404', schema: { type: 'string' }, mediaType: 'text/plain' })
      return unknown
    },
    'http.Redirect': ({ tracer, args }) => {
      tracer.contract.reply({ status: statusOf(args[3]) ?? '302' })
      return unknown
    },
    ...each('http.ServeFile http.ServeContent', (({ tracer }) => {
      tracer.contract.reply({ schema: binary, mediaType: 'application/octet-stream' })
      return unknown
    }) as Native),
    ...negroni.calls,
    ...packagedHandlers,
    ...packagedGuards,
    ...boundParameters,
    [nextHandler]: passOn,
    ...each('alice.New chi.Chain', chained(true)),
    ...each(`${chain}.Append ${chain}.Extend`, chained()),
    ...each(`${chain}.Then ${chain}.ThenFunc ${chain}.Handler ${chain}.HandlerFunc`, ended),
    ...each(
      'http.HandlerFunc gin.HandlerFunc gin.WrapH gin.WrapF echo.WrapHandler adaptor.HTTPHandler',
      itself,
    ),
    'any.ServeHTTP': serveWith,
    ...streams,
    'schema.NewDecoder': () => outside('schema.Decoder'),
    'schema.Decoder.Decode': decodedForm,
    ...each('any.Execute any.ExecuteTemplate', page),
    ...each('io.Copy io.CopyN io.CopyBuffer', copied),
    'any.WriteTo': (call) =>
      call.args.some((one) => isWriter(one))
        ? copied({ ...call, args: [...call.args, ...(call.self ? [call.self] : [])] })
        : unknown,
    // `component.Render(r.Context(), w)`
    'any.Render': (call) => page({ ...call, args: call.args.filter((one) => isWriter(one)) }),
    ...each('any.Upgrade websocket.Accept', upgraded),
    'http.Request.URL.Path=': readdressed,
    'function.ServeHTTP': ({ tracer, self, args, module }) => self && tracer.call(self, args, module),
    'http.StripPrefix': stripped,
    'http.ListenAndServe': serve(1),
    'http.ListenAndServeTLS': serve(3),
    'http.Server': (call) => {
      // The number given to `serve` is the place of the handler among the arguments: 1 after an
      // address, 3 after two files as well. A server is a struct, so its `Handler` is put at place
      // 0 first. The struct itself is returned, so that later code can go on using it.
      const [made = unknown] = call.args
      serve(0)({ ...call, args: [membersOf(made).get('Handler') ?? unknown] })
      return made
    },
    ...methodsOf([request], {
      read: readByOthers,
      ...each('FormValue PostFormValue', formValue),
      FormFile: openFormFile,
      // Asking for the reader is enough to make the body multipart, even if no part is ever named.
      MultipartReader: ({ tracer }) => {
        tracer.contract.bodyAs('multipart/form-data')
        return list([unknown, unknown])
      },
      // Parsing names no field; parameters are noted where single values are asked for.
      ParseForm: () => unknown,
      ParseMultipartForm: ({ tracer: { contract } }) => {
        // The plain form type goes first, or the same form would be listed under both types.
        contract.bodyTypes.delete(formType)
        if (takesForm(contract)) contract.bodyAs('multipart/form-data')
        return unknown
      },
      PathValue: partNamed('path'),
      Cookie: cookie,
      // The call alone counts as a sign-in with a name and a password. What it returns stays
      // unknown, so code that compares it is not decided here.
      BasicAuth: ({ tracer }) => {
        tracer.contract.signedIn('basicAuth')
        return unknown
      },
      // `r.Body = http.MaxBytesReader(w, r.Body, most)` reads nothing yet.
      'Body=': ({ tracer: { contract } }) => {
        // Giving the request another body takes back the note that its body was read elsewhere.
        contract.isBodyElsewhere = false
        return unknown
      },
      Context: () => unknown,
      ...each('WithContext Clone', ({ self }: Call) => self),
      UserAgent: () => unknown,
    }),
    'http.Request.URL.Query': ({ tracer }) => ({ is: 'input', input: tracer.contract.query }),
    'http.Request.Header.Get': (call) => (isOwn(call) ? unknown : partNamed('header')(call)),
    'http.Request.Header.Set': (call) => {
      const [name] = call.args.map(plainTextOf)
      const { contract, isCertain } = call.tracer
      // A header is the server's own only if it is certainly set, and before anyone has asked for
      // it; a header that was read first stays a parameter. Names are kept in lower case, as
      // `isOwn` looks them up, so `X-User` and `x-user` are the same there.
      if (name && isCertain && !contract.header.members.has(name)) contract.ownHeaders.add(name.toLowerCase())
      return unknown
    },
  },
  members: {
    // `limited(list.ServeHTTP)`
    'function.ServeHTTP': (self: Value) => (self.is === 'function' && !self.code.returns ? self : undefined),
    ...packagedMembers,
    ...methodNames,
    ...headerNames,
    ...mediaTypes,
    [`${wholeForm}.File`]: partsOfForm(binary),
    [`${wholeForm}.Value`]: partsOfForm(string),
    // Relies on `cookie` having put the input into `data`.
    [`${cookiePath}.Value`]: (one: Value) => (one as Outside).data as Value,
    ...methodsOf([request], {
      // Merely touching `r.Body` notes a JSON body, and what decodes it later gets this same input
      // to fill in.
      Body: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.bodyAs('application/json'),
      }),
      // The method and the address are those being asked for, so code that branches on them can be
      // followed for one operation at a time.
      Method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
      MultipartForm: () => outside(wholeForm),
      ...each(
        'URL.Path RequestURI',
        (_: Value, { contract }: Call['tracer']) => contract.addressAsked ?? contract.addressSeen('whole'),
      ),
      Form: form,
      PostForm: form,
    }),
  },
}
