import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  allOf,
  constant,
  dataInText,
  eitherOf,
  type Located,
  list,
  type Module,
  membersOf,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, markOf, string } from '../../types/basics'
import { statusesOf, statusOf } from '../status'

// What handlers of Rust give back, and what becomes of it when it is sent.

/** An answer that is put together: a status, headers, a body. */
export interface Reply {
  status?: string
  value?: Value
  mediaType?: string
}
export const replyOf = (data: Reply): Value => outside('reply', { data })
/** `HttpResponse::Ok()`, which answers as it is. */
export const begun = 'actix.Response'
/** `Body::from(serde_json::to_vec(&order)?)`: JSON that was written before */
export function writtenBefore(body: Value): Value | undefined {
  const one = oneOf(body)
  const isAround = one.is === 'outside' && /\b(?:Body|Bytes|Full)\.(?:from|new)\(\)$/.test(one.path)
  return isAround && one.args?.length === 1 ? writtenBefore(one.args[0]!) : dataInText(one)
}
const replyIn = (value: Value): Reply | undefined => {
  if (value.is !== 'outside') return undefined
  if (value.path === 'rocket_empty.EmptyResponse') return { status: '204' }
  return value.path === begun || value.path === 'reply' ? (value.data as Reply) : undefined
}

/** All that a value may be answered as: its type may say itself how it is sent. */
export function repliesFrom(tracer: Tracing, value: Value, module: Module): Reply[] {
  const made = replyFrom(tracer, value, module)
  return made ? [made] : sentAs(tracer, value, module)
}

/** How a type says that it is sent, in all frameworks. */
const senders = ['into_response', 'error_response', 'respond_to']

export function senderOf(tracer: Tracing, module: Module, name: string): Located<'function'> | undefined {
  const found = tracer.meanings.find(module, name)
  if (found?.is !== 'type') return undefined
  for (const sender of senders) {
    const method = tracer.names.methods.implementing(found.module, found.code.name, sender)
    if (method) return method
  }
  return undefined
}

/** `Page(text)` of the program's own is mostly known by its name alone. */
function typeNameOf(value: Value): string | undefined {
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  if (typed) return typed.type.is === 'named' ? typed.type.name : undefined
  return value.is === 'outside' && value.args?.length === 1 ? /(\w+)\(\)$/.exec(value.path)?.[1] : undefined
}

/** What a type of the program says itself of how it is sent; an error there is a status for whoever has asked. */
function sentAs(tracer: Tracing, value: Value, module: Module): Reply[] {
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const name = typeNameOf(value)
  const sender = name ? senderOf(tracer, typed?.module ?? module, name) : undefined
  return sender ? sentBy(tracer, sender, value) : []
}

export function sentBy(tracer: Tracing, sender: Located<'function'>, self: Value): Reply[] {
  const before = tracer.thrown.length
  const sent = tracer.call({ ...sender, self }, [], sender.scope.module)
  const all = [...allOf(sent), ...tracer.thrown.splice(before)]
  return all.flatMap((one) => replyFrom(tracer, one) ?? [])
}

/** `(StatusCode::CREATED, Json(user))`, a status alone, a text. */
export function replyFrom(tracer: Tracing, value: Value, module?: Module): Reply | undefined {
  const own = module && typeNameOf(value) && value.is === 'outside' ? sentAs(tracer, value, module) : []
  const made = replyIn(value) ?? pageIn(tracer, value) ?? own.find((one) => one.value)
  if (made) return made
  if (value.is === 'list') {
    const parts = value.items
      .flatMap((one) => allOf(one).slice(0, 1))
      .filter((one) => !isHeaders(one))
      .map((one) => replyFrom(tracer, one, module))
    const status =
      parts.find((one) => one?.status && !one.value)?.status ?? parts.find((one) => one?.status)?.status
    const body = parts.find((one) => one?.value)
    const mediaType = value.items.map((one) => contentTypeIn(oneOf(one))).find(Boolean)
    const chosen = value.items.map(statusesOf).find(isForAll)
    if (chosen) return { ...body, status: statusWithin(body?.value) ?? 'default' }
    return body || status
      ? { ...body, ...(status && { status }), ...(body && mediaType && { mediaType }) }
      : undefined
  }
  if (value.is === 'text' || (value.is === 'shaped' && value.schema.type === 'string'))
    return { value, mediaType: 'text/plain' }
  const written = writtenBefore(value)
  if (written) return { value: written, mediaType: 'application/json' }
  const status = value.is === 'outside' && /status/i.test(value.path) ? statusOf(value) : undefined
  return status ? { status } : undefined
}

/** `match self.code { 200 => StatusCode::OK, 404 => StatusCode::NOT_FOUND, … }` */
const isForAll = (statuses: readonly string[]): boolean =>
  statuses.some((one) => one < '400') && statuses.some((one) => one >= '400')

/** What an answer says of its status itself: `Json(Answer { code: 404, … })` */
const statusWithin = (body: Value | undefined): string | undefined =>
  [...membersOf(oneOf(body))].flatMap(([name, one]) =>
    /^(?:code|status(?:_code)?)$/.test(name) ? (statusOf(one) ?? []) : [],
  )[0]

/** `#[derive(Template)] #[template(path = "shop.html")] struct ShopPage { … }` */
function pageIn(tracer: Tracing, value: Value): Reply | undefined {
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  const mark = meaning?.is === 'defined' && markOf(meaning.code, 'template')
  if (!mark) return undefined
  const isText = /\.(?:txt|md|csv)"/.test(JSON.stringify(mark.args))
  return { value: { is: 'shaped', schema: string }, mediaType: isText ? 'text/plain' : 'text/html' }
}

/** `[(header::CACHE_CONTROL, "no-store")]` stands before a body, and is none. */
export const isHeaders = (value: Value): boolean =>
  value.is === 'list' &&
  value.items.length > 0 &&
  value.items.every((one) => {
    const pair = oneOf(one)
    return pair.is === 'list' && pair.items.length === 2
  })

/** `[(header::CONTENT_TYPE, "image/png")]` */
function contentTypeIn(value: Value): string | undefined {
  if (value.is !== 'list') return undefined
  const [name, type] = value.items.map(oneOf)
  const said = name?.is === 'outside' ? name.path : (plainTextOf(name) ?? '')
  if (/content[-_]type$/i.test(said)) return plainTextOf(type)?.replace(/;.*$/s, '').trim()
  return value.items.map((one) => contentTypeIn(oneOf(one))).find(Boolean)
}

/** `Response::builder().status(202).header(CONTENT_TYPE, "text/csv").body(text)` */
const built = 'http.ResponseBuilder'
const building =
  (add: (data: Reply, args: readonly Value[]) => Reply): Native =>
  ({ self, args }) =>
    outside(built, { data: add(((self as Outside).data as Reply) ?? {}, args) })
const builtBody: Native = ({ self, args: [body = unknown] }) => {
  const { mediaType = 'application/octet-stream', ...data } = (self as Outside).data as Reply
  const one = oneOf(body)
  const made = writtenBefore(one)
  if (made)
    return replyOf({ mediaType: 'application/json', ...((self as Outside).data as Reply), value: made })
  const isEmpty = one.is === 'outside' && /(?:\.empty|\.default|Empty\.new)\(\)$/.test(one.path)
  if (isEmpty || data.status?.startsWith('3')) return replyOf(data)
  const isText = /^text\//.test(mediaType)
  const value: Value = /json/.test(mediaType)
    ? unknown
    : { is: 'shaped', schema: isText ? { type: 'string' } : binary }
  return replyOf({ ...data, value, mediaType })
}

const json: Native = ({ args }) => replyOf({ value: args[0] ?? unknown, mediaType: 'application/json' })

const redirects = (all: Record<string, string>): Record<string, Native> =>
  Object.assign({}, ...Object.entries(all).map(([status, names]) => each(names, () => replyOf({ status }))))

export const rustAnswers: NonNullable<Knowledge['calls']> = {
  ...each(
    'http.Response.builder axum.http.Response.builder axum.response.Response.builder hyper.Response.builder rocket.response.Response.build rocket.Response.build',
    () => outside(built, { data: {} }),
  ),
  ...methodsOf([built], {
    status: building((data, [status]) => ({ ...data, status: statusOf(status) ?? 'default' })),
    header: building((data, args) => {
      const mediaType = contentTypeIn(list([...args]))
      return { ...data, ...(mediaType && { mediaType }) }
    }),
    body: builtBody,
    // `Response::build().merge(page).header(tag).ok()` of Rocket
    merge: building((data, [other]) => ({ ...data, ...(other && replyIn(oneOf(other))) })),
    ...each('ok finalize', (({ self }) => replyOf(((self as Outside).data as Reply) ?? {})) as Native),
  }),
  ...each('any.into_response any.respond_to', (({ tracer, self, module }) => {
    const own = self ? sentAs(tracer, self, module).map(replyOf) : []
    return own.length > 0 ? eitherOf(own) : self
  }) as Native),
  // `StatusCode::NOT_FOUND.as_u16()`
  'any.as_u16': ({ self }) => {
    const status = statusOf(self)
    return status === undefined ? unknown : constant(Number(status))
  },
  ...each('actix_web.Either.Left actix_web.Either.Right', (({ args }) => args[0]) as Native),
  ...methodsOf(['axum', 'axum.extract', 'axum.response', 'actix_web.web', 'rocket.serde.json'], {
    Json: json,
  }),
  ...each(
    'axum.response.Html actix_web.web.Html rocket.response.content.RawHtml rocket.response.content.Html',
    ((_: Call) =>
      replyOf({ value: { is: 'shaped', schema: { type: 'string' } }, mediaType: 'text/html' })) as Native,
  ),
  'axum_extra.response.Attachment.new': () =>
    replyOf({ value: { is: 'shaped', schema: binary }, mediaType: 'application/octet-stream' }),
  ...methodsOf(['reply'], {
    filename: ({ self }) => self,
    content_type: ({ self, args }) => {
      const mediaType = plainTextOf(args[0])
      return replyOf({ ...((self as Outside).data as Reply), ...(mediaType && { mediaType }) })
    },
  }),
  'axum.response.sse.Sse.new': () => replyOf({ value: unknown, mediaType: 'text/event-stream' }),
  ...redirects({
    303: 'axum.response.Redirect.to rocket.response.Redirect.to',
    302: 'rocket.response.Redirect.found',
    301: 'rocket.response.Redirect.moved',
    307: 'axum.response.Redirect.temporary rocket.response.Redirect.temporary actix_web.web.Redirect.to',
    308: 'axum.response.Redirect.permanent rocket.response.Redirect.permanent',
  }),
}
