import type { Call, Native, Property } from '../../program/natives'
import {
  eitherOf,
  isTrue,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import { problems } from '../../types/csharp'
import { statusesOf, statusOf, statusOfError } from '../status'
import { jsonIn } from './aspnet-json'
import { statusOnTheWay } from './aspnet-responses'

// What handlers of ASP.NET give back to say more than a value: `Ok(car)`, `Results.NotFound()`, `new StatusCodeResult(410)`.

/** What a handler gives back to say more than a value: a status, with or without a body. */
export interface Result {
  status: string
  value?: Value
  mediaType?: string
  /** The way to sign in answers: `Forbid()` */
  isOfScheme?: boolean
}
export const resultIn = (value: Value): Result | undefined =>
  value.is === 'outside' && value.path === 'result' ? (value.data as Result) : undefined
const result = (data: Result): Value => outside('result', { data })

/** `StatusCode(isNew ? 201 : 200, car)` answers with either; a status that only the running program knows may be any. */
function resultWith(said: Value | undefined, data: Omit<Result, 'status'>, usual = '200'): Value {
  const known = statusesOf(said)
  const statuses = known.length > 0 ? known : [said ? 'default' : usual]
  return eitherOf(statuses.map((status) => result({ status, ...data })))
}

export const statuses: Record<string, string> = {
  Ok: '200',
  Created: '201',
  CreatedAtAction: '201',
  CreatedAtRoute: '201',
  Accepted: '202',
  AcceptedAtAction: '202',
  NoContent: '204',
  BadRequest: '400',
  ValidationProblem: '400',
  Unauthorized: '401',
  Challenge: '401',
  Forbid: '403',
  NotFound: '404',
  Conflict: '409',
  UnprocessableEntity: '422',
  Problem: '500',
  InternalServerError: '500',
  ...each(
    'Redirect LocalRedirect RedirectToAction RedirectToRoute RedirectToPage RedirectResult LocalRedirectResult RedirectToActionResult RedirectToRouteResult RedirectToPageResult',
    '302',
  ),
  ...each(
    'RedirectPermanent LocalRedirectPermanent RedirectToActionPermanent RedirectToRoutePermanent RedirectToPagePermanent',
    '301',
  ),
  ...each(
    'RedirectPreserveMethod LocalRedirectPreserveMethod RedirectToActionPreserveMethod RedirectToRoutePreserveMethod RedirectToPagePreserveMethod',
    '307',
  ),
}

/** `Results.Redirect(url, permanent: true, preserveMethod: true)`, `new RedirectResult(url, true)` */
function redirected(status: string, { args, named }: Call): string {
  const flags = args.filter((one) => one.is === 'constant' && typeof one.value === 'boolean')
  const isPermanent = isTrue(named.get('permanent') ?? flags[0])
  const keepsMethod = isTrue(named.get('preserveMethod') ?? flags[1])
  if (isPermanent) return keepsMethod ? '308' : '301'
  return keepsMethod ? '307' : status
}

/** What the code says of a result by name: `Json(car, statusCode: 201)`, `new ObjectResult(car) { StatusCode = 201 }`. */
const said = ({ named }: Call, name: string): Value | undefined =>
  named.get(name) ?? named.get(name.charAt(0).toUpperCase() + name.slice(1))

/** What `ModelState` tells of a request. */
export const invalidFields = shaped(problems.ModelStateDictionary!)
const isModelState = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'outside' && /(?:^|\.)ModelState$/.test(one.path)
}

/** Where a new thing can be found stands before the thing itself. */
const bodyOf = (name: string, call: Call): Value | undefined => {
  const { args } = call
  const own = said(call, 'value')
  if (own) return own
  if (isModelState(args[0]) && !/Problem/.test(name)) return invalidFields
  if (/^Created|^AcceptedAt/.test(name)) return args.length > 1 ? args.at(-1) : undefined
  if (name === 'Accepted' && args[0]?.is === 'text') return args[1]
  return /Problem/.test(name)
    ? shaped(problems[name === 'Problem' ? 'ProblemDetails' : 'ValidationProblemDetails']!)
    : /Redirect|Forbid|Challenge/.test(name)
      ? undefined
      : args[0]
}

/** `Challenge(properties, "Google")` begins a sign-in elsewhere. */
const isElsewhere = (name: string, { args }: Call) => name === 'Challenge' && args.length > 1

/** `Problem("Gone", null, 410)`, and `Problem(problem)` of an object that knows its own */
function statusOfProblem(usual: string, { args: [said, , status] }: Call): string {
  const own = oneOf(said)
  const isThing = /^(?:object|instance|outside)$/.test(own.is)
  return statusOf(status) ?? (isThing ? (statusOfError(own) ?? 'default') : usual)
}

const resultOf =
  (name: string, status: string): Native =>
  (call) => {
    if (isElsewhere(name, call)) return result({ status: '302' })
    const value = bodyOf(name, call)
    return result({
      status:
        statusOf(said(call, 'statusCode')) ??
        (name.includes('Redirect')
          ? redirected(status, call)
          : name === 'Problem'
            ? statusOfProblem(status, call)
            : status),
      isOfScheme: /Forbid|Challenge/.test(name),
      ...(value && {
        value,
        mediaType: /Problem/.test(name) ? 'application/problem+json' : 'application/json',
      }),
    })
  }

const texted =
  (usual: string): Native =>
  (call) => {
    const { args } = call
    // In Web API, `Content(HttpStatusCode.OK, car)` begins with the status.
    const first = oneOf(args[0])
    if (first.is === 'outside' && /\bHttpStatusCode\./.test(first.path))
      return resultWith(first, { value: args[1] ?? unknown, mediaType: 'application/json' })
    const mediaType = plainTextOf(said(call, 'contentType') ?? args[1]) ?? usual
    const held = /json/.test(mediaType) && jsonIn(call.tracer, said(call, 'content') ?? args[0])
    return resultWith(
      said(call, 'statusCode'),
      { value: held || { is: 'shaped', schema: { type: 'string' } }, mediaType },
      statusOnTheWay(call),
    )
  }

const whole: Native = (call) =>
  resultWith(
    said(call, 'statusCode'),
    { value: said(call, 'value') ?? call.args[0] ?? unknown, mediaType: 'application/json' },
    statusOnTheWay(call),
  )

const nothing: Native = () => result({ status: '200' })

export const results: Record<string, Native> = {
  ...Object.fromEntries(Object.entries(statuses).map(([name, status]) => [name, resultOf(name, status)])),
  StatusCode: ({ args }) =>
    resultWith(args[0] ?? unknown, args[1] ? { value: args[1], mediaType: 'application/json' } : {}),
  Json: whole,
  ...each('Text Content', texted('text/plain')),
  ServerSentEvents: ({ args }) =>
    result({ status: '200', value: args[0] ?? unknown, mediaType: 'text/event-stream' }),
  ...each('View PartialView ViewComponent Page', (() =>
    result({
      status: '200',
      value: { is: 'shaped', schema: { type: 'string' } },
      mediaType: 'text/html',
    })) as Native),
  ...each('File PhysicalFile Stream Bytes', (({ args }) =>
    result({
      status: '200',
      value: { is: 'shaped', schema: binary },
      mediaType: args.map(plainTextOf).find((one) => one?.includes('/')) ?? 'application/octet-stream',
    })) as Native),
}

/** Here the thing itself comes first: `TypedResults.CreatedAtRoute(car, "car", new { car.Id })`. */
export const typedResults: Record<string, Native> = {
  ...results,
  CreatedAtRoute: resultOf('Ok', '201'),
  AcceptedAtRoute: resultOf('Ok', '202'),
}

export const emptyResults: Record<string, Property> = each('Results.Empty TypedResults.Empty', () =>
  result({ status: '200' }),
)

/** One of the program's own may leave it to another: `new FileContentResult(bytes, type).ExecuteResultAsync(context)`. */
const execute: Native = ({ tracer: { contract }, self }) => {
  const made = resultIn(oneOf(self))
  if (made) contract.reply({ status: made.status, value: made.value, mediaType: made.mediaType })
  return undefined
}

/** `new ForbidResult()`, `new NotFoundObjectResult(problem)`: what those functions make, made without them. */
export const madeResults: Record<string, Native> = {
  ...each('result.ExecuteAsync result.ExecuteResultAsync result.ExecuteResult', execute),
  ...Object.fromEntries(
    Object.keys(statuses).flatMap((name) => [
      [`${name}Result`, results[name]!],
      [`${name}ObjectResult`, results[name]!],
    ]),
  ),
  ObjectResult: whole,
  StatusCodeResult: results.StatusCode!,
  JsonResult: whole,
  ContentResult: texted('text/plain'),
  ...each('ViewResult PartialViewResult ViewComponentResult PageResult', results.View!),
  EmptyResult: nothing,
  ...each('FileStreamResult FileContentResult PhysicalFileResult VirtualFileResult', results.File!),
}
