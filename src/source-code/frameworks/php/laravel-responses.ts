/*
 * Turns the ways in which a Laravel handler answers into status, body and media type. The calls in
 * the table at the end each give an outside value of the path `laravel.Response`, whose data is a
 * `Made`, and chained calls such as `setStatusCode` or `header` put a changed copy in its place.
 * Once a handler has been traced, `answerLaravel` takes the value it gives back and notes replies
 * in the contract, telling finished responses from resources, data objects, objects with a
 * `toResponse` of their own and plain values. Calls that abort note their status at once, without
 * waiting for that value.
 */
import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  allOf,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Reading } from '../routes'
import { statusesOf, statusOf, withEach } from '../status'
import { createdAs } from './laravel-created'
import { errorCalls } from './laravel-errors'
import { buildsOn } from './laravel-models'
import { answeredWith, resourceOf } from './laravel-resources'

// What handlers answer with: `response()->json($order, 201)`, `view('orders')`.

interface Made {
  /**
   * Left out where the code doesn't say it or it can't be read; `answerLaravel` then takes 200.
   */
  status?: string
  value?: Value
  mediaType?: string
}
/**
 * The path is what ties all this together: `answerLaravel` and the calls on `laravel.Response`
 * look for it and then read the data as a `Made` without checking, so nothing else may use that
 * path with other data.
 */
export const made = (data: Made) => outside('laravel.Response', { data })
export const page = made({ value: shaped({ type: 'string' }), mediaType: 'text/html' })
export const redirect = (status = '302') => made({ status })

/** `['Content-Type' => 'text/calendar']` */
const typeIn = (headers: Value | undefined): string | undefined =>
  [...membersOf(headers)].flatMap(([name, value]) =>
    /^content-type$/i.test(name) ? (plainTextOf(value)?.split(';')[0] ?? []) : [],
  )[0]

/**
 * `usual` is the media type that the call itself implies, such as JSON for `json()`. A content
 * type among the headers goes before it, and that of a response handed in comes last.
 */
const response =
  (usual?: string): Native =>
  ({ args, named }) => {
    // Arguments by name go first, as `response(status: 409, content: $text)` has nothing at the
    // first place.
    const given = named.get('data') ?? named.get('content') ?? args[0]
    // `response(view('orders.full'), 409)` sends that page.
    const inner = given?.is === 'outside' && given.path === 'laravel.Response' ? (given.data as Made) : {}
    const value = inner.value ?? given
    const mediaType = typeIn(named.get('headers') ?? args[2]) ?? usual ?? inner.mediaType
    // A status may have more than one possible value, as in `$isNew ? 201 : 200`, so one response
    // is made for each. Parts that aren't known are left out altogether, so that the defaults in
    // `answerLaravel` apply.
    return withEach(statusesOf(named.get('status') ?? args[1]), (status) =>
      made({ ...(value && { value }), ...(status && { status }), ...(mediaType && { mediaType }) }),
    )
  }

/** @param at where the status stands: `abort_if($isClosed, 403)` */
const aborting =
  (at: number): Native =>
  ({ tracer, args }) => {
    // The reply goes straight to the contract, since an aborted request never gives its answer
    // back through the handler. A status that can't be read notes nothing.
    const status = statusOf(args[at])
    if (status) tracer.contract.replies.push({ status })
    return unknown
  }

const isResource = buildsOn(/JsonResource$|ResourceCollection$/)

/** `class Order extends \\Spatie\\LaravelData\\Data` */
export const isData = buildsOn(/^(?:Data|Resource|Dto)$/)

/**
 * Tested against the type written as text: a schema with the types string and null becomes
 * `string,null`, doesn't match and so counts as JSON, as does one without a type.
 */
const isPlainType = /^(?:string|integer|number|boolean)$/

/** Texts and numbers are sent as a page, all else as JSON. */
const usualType = (value: Value): string =>
  value.is === 'text' ||
  (value.is === 'constant' && value.value !== null) ||
  (value.is === 'shaped' && isPlainType.test(`${value.schema.type}`))
    ? 'text/html'
    : 'application/json'

/** Notes what a handler gives back. */
export function answerLaravel(reading: Reading, value: Value, answer: (value: Value) => void): void {
  // The order of the cases matters: each one returns, and the more general ones below would also
  // take values meant for those above.
  const { contract, tracer } = reading
  if (value.is === 'outside' && value.path === 'laravel.Response') {
    const { status, value: body, mediaType } = value.data as Made
    // A body known to be empty is treated like none at all: `response()->json(null, 204)` and a
    // bare redirect both give a reply with a status only, without value or media type.
    const isEmpty = body && (plainTextOf(body) === '' || (body.is === 'constant' && body.value === null))
    const isNothing = !body || isEmpty || status === '204'
    contract.reply({
      status: status ?? '200',
      ...(!isNothing && { value: body, mediaType: mediaType ?? usualType(body) }),
    })
    return
  }
  const listed = answeredWith(value)
  // A list of resources brings its whole schema along, with `data` and the numbers of its page, so
  // it must not be wrapped again below.
  if (listed) {
    contract.reply({ status: contract.status ?? '200', schema: listed })
    return
  }
  // A resource puts what it holds under `data`.
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  const created = createdAs(value)
  if (meaning?.is === 'defined' && isResource(tracer, meaning.code, meaning.module)) {
    const schema = resourceOf(tracer, schemasOf(tracer).ofType(typed!), typed)
    // Noted once for each status that the value may have been created with; without any, the
    // status of the contract or else 200.
    for (const status of created.length > 0 ? created : [contract.status ?? '200'])
      contract.reply({ status, schema })
    return
  }
  // Of another package: what it makes of a form is new.
  if (meaning?.is === 'defined' && isData(tracer, meaning.code, meaning.module)) {
    contract.reply({ status: contract.method === 'POST' ? '201' : '200', value })
    return
  }
  // What knows how it is answered says so itself.
  const own =
    typed &&
    oneOf(
      tracer.member(value, 'toResponse', meaning?.is === 'defined' ? meaning.module : reading.route.module),
    )
  // Only outside values are handed on to another round. They have no type here, so they can't
  // reach `toResponse` again and the recursion ends after one step.
  if (own?.is === 'function' && own.code.name === 'toResponse') {
    for (const one of allOf(tracer.call(own, [outside('laravel.Request')], own.scope.module)))
      if (one.is === 'outside') answerLaravel(reading, one, answer)
    return
  }
  // Plain text needs its media type said here, while everything sent as JSON is left to the
  // general `answer` unless a status of creation is known.
  if (created.length === 0 && usualType(value) !== 'application/json')
    contract.reply({ value, mediaType: usualType(value) })
  else if (created.length === 0) answer(value)
  else for (const status of created) contract.reply({ status, value })
}

export const responseCalls: Record<string, Native> = {
  ...errorCalls,
  // Without arguments `response()` gives the factory, on which `json`, `noContent` or `download`
  // are looked up; with some it is a response already.
  response: (call) =>
    call.args.length + call.named.size > 0 ? response()(call) : outside('laravel.responses'),
  ...methodsOf(['laravel.responses', 'Response', 'ResponseFactory'], {
    json: response('application/json'),
    noContent: ({ args }) => made({ status: statusOf(args[0]) ?? '204' }),
    ...each('download file stream streamDownload', (({ args, named }) => {
      // The headers stand at another place in each of these calls, so every argument is tried and
      // the first one that holds a content type counts. A stream of events is no file, hence its
      // value stays unknown.
      const mediaType = [...args, ...named.values()].map(typeIn).find(Boolean) ?? 'application/octet-stream'
      return made({ value: mediaType === 'text/event-stream' ? unknown : shaped(binary), mediaType })
    }) as Native),
    make: response(),
  }),
  ...each('Excel.download Storage.download Storage.disk().download Storage.response', () =>
    made({ value: shaped(binary), mediaType: 'application/octet-stream' }),
  ),
  // `PDF::loadView('invoice', $data)->setPaper('a4')->download('invoice.pdf')`
  ...each('any.download any.stream any.inline', ({ self }: Call) => {
    // Any object may have a method called `download`, so only paths that begin with `pdf.` or
    // `snappypdf.`, in upper or lower case, count as PDF; for the others this call has no answer.
    const one = oneOf(self)
    return one.is === 'outside' && /^(?:Snappy)?pdf\./i.test(one.path)
      ? made({ value: shaped(binary), mediaType: 'application/pdf' })
      : undefined
  }),
  JsonResponse: response('application/json'),
  Response: response(),
  RedirectResponse: ({ args }) => redirect(statusOf(args[1])),
  ...each('laravel.Response.setStatusCode', (({ self, args }) => {
    // Copies the data instead of changing it, as values like `page` are shared by many handlers.
    // An unreadable status keeps the one from before.
    const status = statusOf(args[0])
    return made({ ...((self as Outside).data as Made), ...(status && { status }) })
  }) as Native),
  ...methodsOf(['laravel.Response'], {
    // `->header('Content-Type', 'text/calendar')`
    ...each('header withHeaders', (({ self, args: [name, value] }) => {
      // Takes both forms: a name and its value are put into an object first, so that `typeIn` can
      // read them like the array given to `withHeaders`. Other headers change nothing.
      const said = plainTextOf(name)
      const mediaType = typeIn(said === undefined ? name : object([[said, value ?? unknown]]))
      return mediaType ? made({ ...((self as Outside).data as Made), mediaType }) : self
    }) as Native),
    cookie: ({ self }) => self,
  }),
  abort: aborting(0),
  ...each('abort_if abort_unless', aborting(1)),
  ...each('any.response', (({ self, tracer }) => {
    // Wraps the resource here already, because the result is a finished response and
    // `answerLaravel` won't call `resourceOf` for it. Of several statuses of creation the last one
    // is taken.
    const created = self && createdAs(self).at(-1)
    const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
    return made({
      ...(created && { status: created }),
      value: answeredWith(self)
        ? shaped(answeredWith(self)!)
        : typed
          ? shaped(resourceOf(tracer, schemasOf(tracer).ofType(typed), typed))
          : (self ?? unknown),
    })
  }) as Native),
  ...each('redirect back to_route any.redirect', () => made({ status: '302' })),
  ...methodsOf(
    ['Redirect', 'Redirector'],
    each('to route back away action intended guest home', () => made({ status: '302' })),
  ),
  // `redirect()->route('home')->with('success', 'Saved')`, `view('cars')->with('cars', $cars)`
  ...methodsOf(
    ['laravel.Response'],
    each(
      'with withInput withErrors withCookie withFragment to route back away action intended guest home refresh secure signedRoute',
      ({ self }: Call) => self,
    ),
  ),
  // `view('cars')->withCars($cars)`
  'laravel.Response.*': ({ self, data }) => (/^with[A-Z]/.test(String(data)) ? self : undefined),
  // A page for people.
  ...each(
    'view inertia Inertia.render View.make View.first view().make view().first laravel.responses.view Response.view ResponseFactory.view',
    () => page,
  ),
  'laravel.Response.render': ({ self }) => self,
  // `Illuminate\\Contracts\\View\\Factory` makes pages, and another of that name validators.
  'Factory.make': (call) =>
    plainTextOf(call.args[0]) === undefined ? call.tracer.invoke(outside('Validator.make'), call) : page,
}
