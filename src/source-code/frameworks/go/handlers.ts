import { STATUS_CODES } from 'node:http'
import { keepWritten, readInto, writtenInto } from '../../libraries/go'
import { askedBeside } from '../../program/asked-beside'
import { type Contract, formType } from '../../program/contract'
import { valueOfData } from '../../program/data'
import { fieldsIn } from '../../program/meanings'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import {
  allOf,
  eitherOf,
  holes,
  Input,
  list,
  membersOf,
  mostChoices,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  type Typed,
  text,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, markOf, string } from '../../types/basics'
import { goLimits, goName, neededBy } from '../../types/go'
import { schemasOf } from '../../types/schemas'
import { statusesOf, statusOf } from '../status'
import { boundParameters } from './bound-parameters'
import { checkedLater } from './checked'
import { negroni } from './negroni'
import { isWriter, nextHandler, passOn, statusKept } from './own-chains'
import { packagedHandlers } from './packaged'
import { packagedGuards, packagedMembers } from './packaged-guards'
import { itself, readdressed, request, routerIn, serve, serveWith, stripped, writer } from './served'

// What the frameworks of Go have in common: handlers get a writer and a request, or one context that has both.

/** `alice.New(log, signedIn).Then(list)`, `chi.Chain(signedIn).HandlerFunc(list)`: each stands before those after it. */
const chain = 'alice.Chain'
const chained =
  (isNew = false): Native =>
  ({ self, args }) => {
    const before = !isNew && self?.is === 'outside' ? ((self.data as Value[] | undefined) ?? []) : []
    return outside(chain, {
      data: [...before, ...args.flatMap((one) => (one.is === 'list' ? one.items : [one]))],
    })
  }
const ended: Native = ({ tracer, self, args: [handler = unknown], module }) => {
  const all = self?.is === 'outside' ? ((self.data as Value[] | undefined) ?? []) : []
  if (!routerIn(tracer, handler)) return list([...all, handler])
  return all.reduceRight((next, one) => {
    const made = tracer.call(one, [next], module)
    return routerIn(tracer, made) ? made : next
  }, handler)
}

/** `c.Data(200, "application/json", written)`: bytes are JSON where their type says so, and else a file. */
export function replyWithBytes(
  contract: Contract,
  status: Value | undefined,
  type: Value | undefined,
  bytes: Value | undefined,
): void {
  const mediaType = plainTextOf(type) ?? 'application/octet-stream'
  const one = oneOf(bytes)
  const isMade = one.is === 'outside' && one.path === 'json.text'
  const written = isMade ? (one.data as Value) : (jsonIn([one]) ?? unknown)
  const isJson = /\bjson\b/.test(mediaType)
  replyWith(contract, status, isJson ? written : { is: 'shaped', schema: binary }, mediaType)
}

/** Something is written: JSON that was made before, or text: `fmt.Fprintf(w, "%s", data)`. */
export const written: Native = ({ tracer, args }) => {
  const { contract } = tracer
  // `if err != nil { data = []byte("{}") }` is no other answer.
  const json = args
    .flatMap(allOf)
    .flatMap((one) => (one.is === 'outside' && one.path === 'json.text' ? [one.data as Value] : []))
  const usual = json.filter((one) => !tellsOfError(one))
  // `data: {…}` is a part of a stream.
  const isStream = contract.mediaType === 'text/event-stream'
  if (json.length > 0 && !isStream)
    contract.reply({ value: eitherOf(usual.length > 0 ? usual : json), mediaType: 'application/json' })
  // JSON of which nothing is known is no text: `json.NewEncoder(buffer).Encode(order); w.Write(buffer.B)`.
  else if (/\bjson$/.test(contract.mediaType ?? '')) {
    contract.reply({ value: jsonIn(args) ?? contract.encoded ?? unknown })
    contract.encoded = undefined
  } else contract.reply({ schema: { type: 'string' }, mediaType: contract.mediaType ?? 'text/plain' })
  return unknown
}

/** `data, err = json.Marshal(problem{Error: "broken"})`, once the first try has failed */
const tellsOfError = (value: Value): boolean => {
  const names = [...membersOf(oneOf(value)).keys()]
  return names.some((name) => /err/i.test(name)) && names.every((name) => /err|message|code/i.test(name))
}

/** `w.Write([]byte(`{"status":"ok","version":"` + version + `"}`))` */
function jsonIn(args: readonly Value[]): Value | undefined {
  const said = args.flatMap((one) => textOf(one) ?? [])[0]
  // What stands there between quotes is a text, and elsewhere mostly a number.
  const filled = said
    ?.replace(/"[^"]*"/g, (part) => part.replace(holes, 'text'))
    .replace(/%q/g, '"text"')
    .replace(/%d/g, '0')
    .replace(holes, '0')
  try {
    return filled ? valueOfData(JSON.parse(filled)) : undefined
  } catch {
    return undefined
  }
}

const encode: Native = ({ tracer, args, self }) => {
  const target = self?.is === 'outside' ? self.data : undefined
  if (keepWritten(target as Value | undefined, outside('json.text', { data: args[0] }))) return unknown
  const place = target as Value | undefined
  // `encode(pool.Get().(*bytes.Buffer))`
  if (!isWriter(place) && (place?.is !== 'outside' || /buf(?:fer)?(?:\(\))?$/i.test(place.path))) {
    tracer.contract.encoded = args[0]
    return unknown
  }
  const isStream = tracer.contract.mediaType === 'text/event-stream'
  const status = tracer.contract.status ? undefined : statusKept(place)
  tracer.contract.reply({
    value: args[0] ?? unknown,
    ...(status && { status }),
    ...(!isStream && { mediaType: 'application/json' }),
  })
  return unknown
}

const part =
  (name: 'query' | 'path' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({
    is: 'input' as const,
    input: contract[name],
  })

/** One part of a request, by its name. */
export const partNamed =
  (name: 'query' | 'path' | 'header' | 'cookie', at = 0): Native =>
  ({ tracer, args }) => {
    const called = plainTextOf(args[at])
    if (called !== undefined) {
      const input = tracer.contract[name].get(called)
      // `c.DefaultQuery("page", "1")`
      if (args.length > at + 1) input.required ??= false
      return { is: 'input', input }
    }
    if (name === 'path') tracer.contract.path.isPassedOn = true
    return unknown
  }

/** `r.Header.Set("user", name)` tells later handlers something; whatever a client sends there is lost. */
const isOwn = ({ tracer, args }: Call): boolean =>
  tracer.contract.ownHeaders.has(plainTextOf(args[0])?.toLowerCase() ?? '')

/** `r.Cookie("visitor")` gives more than its value. */
const cookiePath = 'http.Cookie'
export const cookie: Native = (call) =>
  list([outside(cookiePath, { data: partNamed('cookie')(call) }), unknown])

export const formValue: Native = ({ tracer, args }) => {
  const { contract } = tracer
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  // Only these have forms: `ParseForm` reads no other bodies.
  const isMultipart = contract.bodyTypes.has('multipart/form-data')
  const form = isMultipart ? 'multipart/form-data' : 'application/x-www-form-urlencoded'
  const hasForm = /^(?:POST|PUT|PATCH)$/.test(contract.method)
  const input = (hasForm ? contract.bodyAs(form) : contract.query).get(name)
  // `c.DefaultPostForm("page", "1")`
  if (args.length > 1) input.required ??= false
  return { is: 'input', input }
}

const holdsRequest = /^(?:http\.Request|(?:\w+\.)?(?:Context|Ctx))$/
const typeNameOf = (value: Value): string => {
  const one = oneOf(value)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  return typed?.type.is === 'named' ? typed.type.name : ''
}

/** `c`, `app.With(c).Checked()` */
function holdsRequestIn(value: Value | undefined, depth = 0): boolean {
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
  const from = args.findIndex((one) => holdsRequest.test(one.is === 'outside' ? one.path : typeNameOf(one)))
  const into = args.slice(from + 1).find((one) => /^(?:instance|object)$/.test(oneOf(one).is))
  if ((from < 0 && !holdsRequestIn(self)) || !into || contract.bodyTypes.size > 0) return undefined
  for (const [tag, place] of places) bindFields(call, into, tag, contract[place])
  if (!takesForm(contract)) {
    for (const tag of ['form', 'query']) bindFields(call, into, tag, contract.query)
    return undefined
  }
  // A struct of which all comes with the address has nothing for a body.
  if (!isOfAddress(tracer, into)) readInto({ is: 'input', input: contract.bodyAs('application/json') }, into)
  return unknown
}

const places = [
  ['uri', 'path'],
  ['param', 'path'],
  ['header', 'header'],
] as const

function isOfAddress({ meanings }: Call['tracer'], into: Value): boolean {
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const fields = (typed && fieldsIn(meanings.of(typed))) ?? []
  return fields.length > 0 && fields.every((field) => markOf(field, 'uri', 'param') && !markOf(field, 'json'))
}

/** `server.JSON(w, http.StatusOK, user)`, `rest.RenderJSON(w, user)`: whatever package writes it. */
const writtenByOthers: Native = ({ tracer: { contract }, args }) => {
  const isHanded = (one: Value) => one.is === 'outside' && /^http\.(?:ResponseWriter|Request)$/.test(one.path)
  if (!args.some((one) => one.is === 'outside' && one.path === writer)) return undefined
  const given = args.filter((one) => !isHanded(one))
  const [first, another, ...others] = given
  const status = another && [first, another].find((one) => statusesOf(one).length > 0)
  if (!first || others.length > 0 || (another && !status)) return undefined
  replyWith(contract, status, status === first ? another : first)
  return unknown
}

const takesForm = ({ method }: Contract) => /^(?:POST|PUT|PATCH)$/.test(method)

/** `r.Form` has what the address says, too: without a body that is all. */
const form = (value: Value, tracer: Call['tracer']) => {
  const { contract } = tracer
  if (!takesForm(contract)) return part('query')(value, tracer)
  const isMultipart = contract.bodyTypes.has('multipart/form-data')
  const input = contract.bodyAs(isMultipart ? 'multipart/form-data' : formType)
  return { is: 'input' as const, input }
}

function fileSent({ tracer, args }: Call): Value[] {
  const { contract } = tracer
  const { typed } = contract.body
  // `type Upload struct{}`, which a helper fills for all handlers
  if (typed && fieldsIn(tracer.meanings.of(typed))?.length === 0) {
    contract.body.typed = undefined
    contract.bodyTypes.clear()
  }
  contract.bodyTypes.delete(formType)
  const input = contract.bodyAs('multipart/form-data').get(plainTextOf(args[0]) ?? 'file')
  input.schema = binary
  const error: Value = { is: 'unknown' }
  askedBeside(tracer).set(error, input)
  return [{ is: 'shaped', schema: binary }, error]
}

/** `header, err := c.FormFile("photo")` */
export const formFile: Native = (call) => list(fileSent(call))

/** `photo, header, err := r.FormFile("photo")` */
const openFormFile: Native = (call) => list([{ is: 'shaped', schema: binary }, ...fileSent(call)])

const wholeForm = 'multipart.Form'

/** `form, err := c.MultipartForm()` */
export const multipartForm: Native = ({ tracer: { contract } }) => {
  contract.bodyTypes.delete(formType)
  contract.bodyAs('multipart/form-data')
  return list([outside(wholeForm), unknown])
}

/** `form.File["photos"]`, `form.Value["title"]`: several may come by each name. */
const partsOfForm =
  (items: typeof binary) =>
  (_: Value, { contract }: Call['tracer']) => {
    const { members } = contract.bodyAs('multipart/form-data')
    return { is: 'input' as const, input: new Input({ type: 'array', items }, members) }
  }

/** `schema.NewDecoder().Decode(&filter, r.URL.Query())` */
const decodedForm: Native = (call) => {
  const [into, from] = call.args.map(oneOf)
  if (from?.is === 'input') bindFields(call, into, 'schema', from.input)
  return unknown
}

/** What a struct is filled with, field by field as its tags say. */
export function bindFields(
  call: Pick<Call, 'tracer'>,
  into: Value | undefined,
  tag: string,
  input: Input,
): void {
  const { tracer } = call
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const schemas = schemasOf(tracer)
  const isTag = ({ name }: { name: string }) => name === tag
  const note = (of: Typed): void => {
    const meaning = tracer.meanings.of(of)
    // `struct { *Sort; More bool }`
    if (meaning.is === 'form' && meaning.type.is === 'all')
      for (const part of meaning.type.of)
        note({ type: part.is === 'nullable' ? part.of : part, module: of.module })
    const form = meaning.is === 'form' && meaning.type.is === 'object' ? meaning.type.fields : []
    const fields = meaning.is === 'defined' ? meaning.code.fields : form
    const module = meaning.is === 'defined' ? meaning.module : of.module
    if (meaning.is === 'defined') for (const base of tracer.meanings.bases(meaning)) note(base)
    for (const field of fields) {
      if (!field.marks.some(isTag) || !field.type) continue
      const called = goName(field, tag)
      if (!called) continue
      const type = field.type.is === 'nullable' ? field.type.of : field.type
      // The fields of a struct within it are sent by their own names: `form:"page[size]"`.
      if (type.is === 'object' && type.fields.some(({ marks }) => marks.some(isTag))) {
        note({ type, module })
        continue
      }
      const member = input.get(called.name)
      member.schema = { ...schemas.ofType({ type, module }), ...goLimits(field) }
      const by = neededBy(field)
      member.required = by !== undefined || called.rest.includes('required')
      if (by === 'validate') checkedLater(tracer).set(member, tracer.contract)
    }
  }
  if (typed) note(typed)
}

/** A struct that has names for the fields of a form, and none for JSON, is filled with a form. */
export function bindForm({ tracer }: Pick<Call, 'tracer'>, into: Value): boolean {
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const fields = typed && (fieldsIn(tracer.meanings.of(typed)) ?? [])
  const isNamed = (tag: string) => fields?.some((field) => markOf(field, tag) && goName(field, tag))
  if (!isNamed('form') || isNamed('json')) return false
  const hasFile = /"multipart\.FileHeader"/.test(JSON.stringify(fields))
  bindFields({ tracer }, into, 'form', tracer.contract.bodyAs(hasFile ? 'multipart/form-data' : formType))
  return true
}

export function replyWith(
  contract: Contract,
  status: Value | undefined,
  value: Value | undefined,
  mediaType = 'application/json',
): void {
  // A status that the caller passes may be any.
  const known = statusesOf(status)
  const said = known.length > 0 ? known : [status && 'default']
  for (const one of value ? allOf(value) : [undefined])
    for (const status of said)
      contract.reply({ ...(status && { status }), ...(one && { value: one, mediaType }) })
}

/** `csv.NewWriter(w)`, `png.Encode(w, picture)`: what they write is known by their kind alone. */
const writes =
  (mediaType: string, schema: typeof string): Native =>
  ({ tracer: { contract }, args }) => {
    if (!args.some((one) => isWriter(one))) return undefined
    contract.reply({ schema, mediaType: contract.mediaType ?? mediaType })
    return unknown
  }

/** Writers around the one that answers. */
const streams: NonNullable<Knowledge['calls']> = {
  'csv.NewWriter': writes('text/csv', string),
  'zip.NewWriter': writes('application/zip', binary),
  'tar.NewWriter': writes('application/x-tar', binary),
  'png.Encode': writes('image/png', binary),
  'jpeg.Encode': writes('image/jpeg', binary),
  ...each('gzip.NewWriter gzip.NewWriterLevel bufio.NewWriter', (({ args }) => args[0]) as Native),
  'xml.NewEncoder': ({ args }) => outside('xml.Encoder', { data: args[0] }),
  'xml.Encoder.Encode': ({ tracer, args, self }) => {
    if (self?.is === 'outside' && isWriter(self.data as Value | undefined))
      tracer.contract.reply({ value: args[0] ?? unknown, mediaType: 'application/xml' })
    return unknown
  },
}

/** `page.Execute(w, users)`, `pages.ExecuteTemplate(w, "users", users)` */
const page: Native = ({ tracer: { contract }, args }) => {
  if (!isWriter(args[0])) return unknown
  contract.reply({ schema: { type: 'string' }, mediaType: contract.mediaType ?? 'text/html' })
  // A page that has read what was sent to it is also there for those who open it.
  contract.showsForm ||= contract.bodyTypes.size > 0
  return unknown
}

const isBare = ({ typed, schema, members }: Input): boolean => !typed && !schema && members.size === 0

/** `io.Copy(w, file)`, and `io.Copy(file, r.Body)`, which takes a file as it comes */
const copied: Native = (call) => {
  const { contract } = call.tracer
  const [to = unknown, from] = call.args.map(oneOf)
  const kept = isWriter(to) ? writtenInto(from) : undefined
  if (kept) return written({ ...call, args: [kept] })
  // What nobody looks at is no body.
  if (to.is === 'outside' && /^(?:io|ioutil)\.Discard$/.test(to.path)) {
    if (from?.is === 'input' && from.input === contract.body && isBare(from.input))
      contract.bodyTypes.delete('application/json')
    return list([unknown, unknown])
  }
  // JSON that is put together from bytes: what stands in it isn't known.
  if (isWriter(to) && /\bjson$/.test(contract.mediaType ?? '')) contract.reply({ value: unknown })
  else if (isWriter(to))
    contract.reply({ schema: binary, mediaType: contract.mediaType ?? 'application/octet-stream' })
  else if (from?.is === 'input' && from.input === contract.body && !from.input.typed) {
    contract.bodyTypes.delete('application/json')
    contract.bodyAs('application/octet-stream').schema = binary
  } else if (from?.is === 'input') from.input.isPassedOn = true
  return list([unknown, unknown])
}

/** `upgrader.Upgrade(w, r, nil)`: from there on, a WebSocket is open. */
const upgraded: Native = ({ tracer, args }) => {
  if (!args.some((one) => isWriter(one))) return undefined
  tracer.contract.reply({ status: '101' })
  tracer.contract.isUpgraded ||= tracer.isCertain
  return list([unknown, unknown])
}

export const setHeader: Native = ({ tracer, args }) => {
  const [name, value] = args.map(plainTextOf)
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
        const [status, ...others] = statusesOf(args[0])
        // Of so many, the one that it ends with may have been left out.
        const isOfErrors = [status, ...others].every((one) => one && /^[45]/.test(one))
        if (allOf(args[0]).length >= mostChoices && !isOfErrors) tracer.contract.gaps.add('response-unknown')
        // `w.WriteHeader(err.Status())`
        tracer.contract.answers(status ?? 'default', others)
        return unknown
      },
      write: writtenByOthers,
      ...each('Write WriteString', written),
      Header: () => outside('http.Header'),
    }),
    ...each('http.Header.Set http.Header.Add', setHeader),
    'json.NewEncoder': ({ args }) => outside('json.Encoder', { data: args[0] }),
    'json.Encoder.Encode': encode,
    'json.Encoder.SetIndent': () => unknown,
    ...each('fmt.Fprintf fmt.Fprint fmt.Fprintln io.WriteString', ((call) => {
      const [to, ...args] = call.args
      return isWriter(to) ? written({ ...call, args }) : unknown
    }) as Native),
    'http.Error': ({ tracer, args }) => {
      const known = statusesOf(args[2])
      for (const status of known.length > 0 ? known : ['500'])
        tracer.contract.reply({ status, schema: { type: 'string' }, mediaType: 'text/plain' })
      return unknown
    },
    'http.SetCookie': () => unknown,
    'http.RedirectHandler': ({ args }) =>
      outside('http.RedirectHandler()', { data: statusOf(args[1]) ?? '302' }),
    'http.RedirectHandler()': ({ tracer, data }) => {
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
      const [made = unknown] = call.args
      serve(0)({ ...call, args: [membersOf(made).get('Handler') ?? unknown] })
      return made
    },
    ...methodsOf([request], {
      read: readByOthers,
      ...each('FormValue PostFormValue', formValue),
      FormFile: openFormFile,
      MultipartReader: ({ tracer }) => {
        tracer.contract.bodyAs('multipart/form-data')
        return list([unknown, unknown])
      },
      ParseForm: () => unknown,
      ParseMultipartForm: ({ tracer: { contract } }) => {
        contract.bodyTypes.delete(formType)
        if (takesForm(contract)) contract.bodyAs('multipart/form-data')
        return unknown
      },
      PathValue: partNamed('path'),
      Cookie: cookie,
      BasicAuth: ({ tracer }) => {
        tracer.contract.signedIn('basicAuth')
        return unknown
      },
      // `r.Body = http.MaxBytesReader(w, r.Body, most)` reads nothing yet.
      'Body=': ({ tracer: { contract } }) => {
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
    [`${cookiePath}.Value`]: (one: Value) => (one as Outside).data as Value,
    ...methodsOf([request], {
      Body: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.bodyAs('application/json'),
      }),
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
