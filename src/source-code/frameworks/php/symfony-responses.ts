/*
 * Follows the answers of a controller and writes them to the contract of its route. Calls that
 * build a response give an outside value whose data is a `Made` record, and later calls such as
 * `setStatusCode` change that same record in place, so they count in the order in which they are
 * traced. In the end `answerReturned` splits what is returned into its alternatives and sorts each
 * into page, redirect, response or plain data. The value of a view is serialized only then,
 * because its groups may be set after it was made.
 */
import type { Mark } from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  hasHole,
  isKnown,
  itemsOf,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, string } from '../../types/basics'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import { statusesOf, statusOf, withEach } from '../status'
import { type Context, contextIn, jmsCalls } from './symfony-contexts'
import { throughListener, viewCalls } from './symfony-listeners'
import { serialized } from './symfony-serializer'

// What controllers answer with: `$this->json($order, context: ['groups' => 'order:read'])`.

const response = 'symfony.Response'

/**
 * Everything is optional, as calls fill it in bit by bit. In `replyWith` a missing status becomes
 * 200, and a value without a media type counts as JSON.
 */
interface Made {
  status?: string | undefined
  value?: Value | undefined
  mediaType?: string | undefined
  /** How its objects are written; null where that can't be read. */
  context?: Context | null | undefined
}

const responseOf = (data: Made): Outside => outside(response, { data })
/**
 * Nothing is checked here: the value has to come from `responseOf`, so test it with `isResponse`
 * or the like where that isn't certain.
 */
const madeOf = (value: Value | undefined): Made => (value as Outside).data as Made

/** `json_encode()` */
const encoded: Context = { groups: [], isEncoded: true }

/** `new Response(null, $form->isSubmitted() ? 422 : 200)`: those that it has when all goes well. */
function statusesIn(value: Value | undefined): string[] {
  const all = statusesOf(value)
  // With 422 and 200 only 200 stays; with 404 and 500 none is good, and the first, 404, stands for
  // them.
  const good = all.filter((one) => /^[23]/.test(one))
  return good.length > 0 ? good : all.slice(0, 1)
}

const statusIn = (value: Value | undefined): string | undefined => statusesIn(value)[0]

const isNothing = (value: Value | undefined) =>
  !value || (value.is === 'constant' && value.value === null) || (value.is === 'text' && !value.text)

/** `['Content-Type' => 'application/pdf']`; `'application/' . $format` is mostly JSON. */
const typeIn = (headers: Value | undefined): string | undefined =>
  [...membersOf(headers)].flatMap(([name, value]) => {
    if (!/^content-type$/i.test(name)) return []
    // `text/csv; charset=utf-8` gives `text/csv`. A type with an unknown part that doesn't begin
    // with `application/` is skipped, so that the default of the caller holds.
    const said = textOf(value)?.split(';')[0] ?? ''
    if (hasHole(said)) return said.startsWith('application/') ? 'application/json' : []
    return said || []
  })[0]

/**
 * Makes the handler of a call that takes its data, status and headers in this order, or by name.
 * Each status gets a record of its own, as setters change records in place. Without `contextFor`
 * the record has no context and its value is noted as it stands; with it, a context that can't be
 * read becomes null.
 */
const made =
  (mediaType: string, contextFor?: (call: Call) => Context | undefined): Native =>
  (call) => {
    const { args, named } = call
    const value = named.get('data') ?? named.get('content') ?? args[0]
    return withEach(statusesIn(named.get('status') ?? args[1]), (status) =>
      responseOf({
        status,
        value: isNothing(value) ? undefined : value,
        mediaType: typeIn(named.get('headers') ?? args[2]) ?? mediaType,
        ...(contextFor && { context: contextFor(call) ?? null }),
      }),
    )
  }

const usesJms = once(({ program }: Tracing): boolean =>
  [...program.settings].some(
    ([path, text]) => path.endsWith('composer.json') && /"jms\/serializer/.test(text),
  ),
)

/** How the views of FOSRestBundle are written. */
const contextOfViews = ({ tracer }: Pick<Call, 'tracer'>): Context => ({
  groups: [],
  ...(usesJms(tracer) && { isOfJms: true }),
})

/**
 * A module that imports anything from `JMS\` is taken to serialize by that package, whatever the
 * settings say.
 */
const isOfJms = ({ module }: Call) => module.code.imports.some(({ from }) => from.startsWith('JMS\\'))

const written: Native = (call) => {
  const { tracer, args, named } = call
  const said = named.get('context') ?? args[2]
  const context = contextIn(said)
  // Only a context that could be read is marked as one of JMS; otherwise `serialized` gets
  // undefined and has no groups to go by.
  const isOwn = isOfJms(call)
  return serialized(tracer, args[0]!, isOwn && context ? { ...context, isOfJms: true } : context)
}

/** What isn't known is data all the same, and no text of a page. */
const serializedText: Native = (call) => {
  const value = written(call) ?? unknown
  // A value whose schema says nothing is replaced by a shape that is marked as incomplete in its
  // type, so that the gap stays visible in the contract.
  const isOpen = isEmpty(schemasOf(call.tracer).ofValue(value))
  return isOpen ? shaped({ 'x-discovery-incomplete': ['type'] }) : value
}

/** `$response->headers` */
const headers = 'symfony.ResponseHeaders'
export const responseMembers: Record<string, (value: Value) => Value> = {
  // The headers carry their response as data, which is how `noteType` finds the record that it has
  // to change.
  [`${response}.headers`]: (value) => outside(headers, { data: value }),
}

function noteType(self: Value | undefined, said: Value | undefined): Value {
  const type = typeIn(said)
  // Only a content type changes the record; other headers, and types that can't be read, leave it
  // alone.
  if (type) madeOf((self as Outside).data as Value).mediaType = type
  return unknown
}

const inGroups: Native = ({ self, args }) => {
  const view = madeOf((self as Outside).data as Outside)
  const said = [plainTextOf(args[0]) ?? itemsOf(args[0] ?? { is: 'unknown' }).map(plainTextOf)].flat()
  // Groups are noted only if every name can be read and the view still has a readable context. One
  // unknown name makes the context null, and it stays null for later calls, since a partial list
  // would pass for the whole one.
  const isTold = said.length > 0 && !said.includes(undefined) && view.context
  view.context = isTold ? { ...isTold, groups: [...isTold.groups, ...said.map(String)] } : null
  return self
}

/**
 * Each use copies this into a new record, because setters change records in place and would
 * otherwise alter the answers of other routes.
 */
const file: Made = { value: shaped(binary), mediaType: 'application/octet-stream' }
/** @param at where its status stands */
const leading =
  (at: number): Native =>
  ({ args, named }) =>
    responseOf({ status: statusIn(named.get('status') ?? args[at]) ?? '302' })

/**
 * The handlers differ in how objects are written: `json` reads the context from its fourth
 * argument, `JsonResponse` writes as `json_encode()` does, and views take the defaults of their
 * bundle. `Response` has no context, so its content is never serialized.
 */
export const responseCalls: Record<string, Native> = {
  ...viewCalls,
  // Of the controller, the templates, the router and the translator
  ...each(
    'any.renderView any.renderBlockView any.generateUrl any.trans Environment.render Environment.renderBlock UrlGeneratorInterface.generate RouterInterface.generate',
    () => shaped(string),
  ),
  ...each(
    'json AbstractController.json',
    made('application/json', ({ args, named }) => contextIn(named.get('context') ?? args[3])),
  ),
  ...each(
    'JsonResponse JsonResponse.fromJsonString',
    made('application/json', () => encoded),
  ),
  Response: made('text/html'),
  // `$this->render('form.html.twig', $data, new Response(status: 422))`
  ...each('render AbstractController.render renderForm AbstractController.renderForm', (({ args, named }) => {
    const given = oneOf(named.get('response') ?? args[2])
    // A response that is handed in keeps its status and media type. `new Response(status: 422)` is
    // `text/html` by default, so the page is a string with status 422; for a type other than HTML
    // the value is unknown.
    const own = given.is === 'outside' && given.path === response ? madeOf(given) : undefined
    const isText = !own || /html/.test(own.mediaType ?? '')
    return responseOf({
      status: own?.status,
      mediaType: own?.mediaType ?? 'text/html',
      value: isText ? shaped(string) : unknown,
    })
  }) as Native),
  ...each('file AbstractController.file BinaryFileResponse StreamedResponse', () => responseOf({ ...file })),
  ...each('redirect RedirectResponse AbstractController.redirect', leading(1)),
  ...each('redirectToRoute AbstractController.redirectToRoute', leading(2)),
  // Of another package: `$viewHandler->handle(new View($order, 200))`.
  ...each('View View.create view AbstractFOSRestController.view', made('application/json', contextOfViews)),
  ...each('any.handleView ViewHandlerInterface.handle ViewHandler.handle', (({ args }) => args[0]) as Native),
  ...methodsOf([response], {
    setStatusCode: ({ self, args }) => {
      const status = statusIn(args[0])
      // A status that can't be read leaves the earlier one in place.
      if (status) madeOf(self).status = status
      return self
    },
    ...each('setData setJson', (({ self, args }) => {
      if (args[0]) madeOf(self).value = args[0]
      return self
    }) as Native),
    setContent: ({ self, args: [value] }) => {
      // Content that can't be told is still text, so it becomes a string instead of vanishing from
      // the answer.
      madeOf(self).value = isKnown(value) ? value : shaped(string)
      return self
    },
    isNotModified: () => unknown,
    // Which fields of a view are shown: `$view->getContext()->setGroups(['list'])`.
    getContext: ({ self }) => outside('symfony.Context', { data: self }),
    setContext: ({ self, args: [context] }) => {
      const groups = oneOf(context)
      // A bare `Context()` leaves what the view has. Anything else may bring settings that aren't
      // read here, so the context becomes null.
      madeOf(self).context =
        groups.is === 'outside' && groups.path === 'Context()' && !groups.self ? madeOf(self).context : null
      return self
    },
  }),
  ...methodsOf([headers], {
    set: ({ self, args: [name, value] }) =>
      noteType(self, object([[plainTextOf(name) ?? '', value ?? unknown]])),
    add: ({ self, args: [all] }) => noteType(self, all),
  }),
  ...jmsCalls,
  ...methodsOf(['symfony.Context'], each('setGroups addGroup addGroups', inGroups)),
  ...each('SerializerInterface.serialize Serializer.serialize', serializedText),
  ...each(
    'NormalizerInterface.normalize SerializerInterface.normalize Serializer.normalize ObjectNormalizer.normalize',
    written,
  ),
}

/** Notes what a controller gives back. */
export function answerReturned(reading: Reading, value: Value, marks: Marks, above: readonly Mark[]): void {
  const { contract, tracer } = reading
  const answer = answerWith(contract)
  // `#[Template('orders.html.twig')]` makes a page of what is no response yet.
  const isShown = above.some(({ name }) => name === 'Template')
  // `#[Rest\\View(statusCode: 201, serializerGroups: ['order'])]`
  const view = above.find(({ name }) => name === 'View')
  const status = statusOf(marks.named(view, 'statusCode'))
  // The groups of the attribute are wrapped as `['groups' => …]`, so that they are read just like
  // a context that is handed to a call.
  const groups = contextIn(objectWith('groups', marks.named(view, 'serializerGroups')))?.groups
  const context = groups && { ...contextOfViews(reading), groups }
  const answers = allOf(value)
    .map(behind)
    .flatMap((one) => {
      // Plain data goes to the listeners of the program first, which may make one or more answers
      // of it; where they give nothing, it stays as it is. What is a response, redirect or page
      // already skips them.
      const isOwn = isResponse(one) || leadsOn(one) || isTemplate(one) || isShown
      return isOwn ? one : allOf(throughListener(tracer, one) ?? one)
    })
  // The status of the attribute is used only for plain data, as a response brings its own in its
  // record.
  for (const one of answers) {
    if (isTemplate(one) || (isShown && !isResponse(one)))
      contract.reply({ schema: string, mediaType: 'text/html' })
    else if (leadsOn(one)) contract.reply({ status: '302' })
    else if (isResponse(one)) replyWith(reading, madeOf(one))
    else if (status) replyWith(reading, { status, value: one, context: context ?? null })
    else answer(serialized(tracer, one, context))
  }
}

const isResponse = (one: Value) => one.is === 'outside' && one.path === response

const objectWith = (name: string, value: Value | undefined): Value => object(value ? [[name, value]] : [])

function replyWith({ contract, tracer }: Reading, { status = '200', value, mediaType, context }: Made): void {
  // An undefined context leaves the value as it is, while null still serializes it, only without a
  // context. A 204 drops the value altogether, as such an answer has no body.
  const data = value && context !== undefined ? serialized(tracer, value, context ?? undefined) : value
  contract.reply({
    status,
    ...(data && status !== '204' && { value: data, mediaType: mediaType ?? 'application/json' }),
  })
}

/** `return $isPaid ? redirect : $this->forms->handle($order)`: what is answered mostly isn't told. */
export function isMostlyUntold(value: Value): boolean {
  const all = allOf(value).map(behind)
  const told = all.filter((one) => one.is !== 'outside' || one.path === response || leadsOn(one))
  const isOther = (one: Value) =>
    one.is !== 'outside' || !(leadsOn(one) || /^3/.test(madeOf(one).status ?? ''))
  // True only if some alternatives are told, others aren't, and all those told are redirects. A
  // redirect beside an unknown call gives true; with a `json()` of status 200 among them it is
  // false, as it is where nothing is told at all.
  return told.length > 0 && told.length < all.length && !told.some(isOther)
}

/** `class PdfResponse extends Response` says the rest in its constructor. */
function behind(value: Value): Value {
  // The call of the parent's constructor is kept as the member `super`. If that is a response, it
  // takes the place of the object, so that `isResponse` and `madeOf` work on subclasses too.
  const above = value.is === 'object' ? value.members.get('super') : undefined
  return above?.is === 'outside' && above.path === response ? above : value
}

/** `return new Template('orders.html.twig', $params)`: a listener of the program makes a page of it. */
const isTemplate = (value: Value): boolean =>
  value.is === 'object' &&
  value.type !== undefined &&
  [...value.members.values()].some((one) => textOf(one)?.endsWith('.twig'))

/** What a function of type `RedirectResponse` gives, whose code isn't here */
const leadsOn = (value: Value): boolean =>
  value.is === 'outside' && /(?:^|\\)RedirectResponse$/.test(value.path)
