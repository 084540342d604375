/*
 * Turns calls that build web responses, such as `Response.json(order, { status: 201 })`, into
 * replies on the contract of the operation that is being followed. One factory serves the JSON and
 * the plain kinds, which differ in the media type they take when the headers name none; redirects
 * only note a status. The calls give back a constant null, as the reply is on the contract by
 * then.
 */
import type { Knowledge, Native } from '../../program/natives'
import {
  allOf,
  constant,
  eitherOf,
  isUndefined,
  membersOf,
  oneOf,
  plainTextOf,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { asSent } from '../answered-value'
import { statusOf } from '../status'

// Responses of the Fetch API, which handlers of many frameworks return.

/** `{ headers: { 'Content-Type': 'text/csv; charset=utf-8' } }` */
function mediaTypeIn(options: Value | undefined): string | undefined {
  const headers = oneOf(membersOf(options).get('headers'))
  // Headers may also be an object made by a call, whose first argument then holds the names.
  const said = headers.is === 'outside' ? headers.args?.[0] : headers
  const found = [...membersOf(said)].find(([name]) => /^content-?type$/i.test(name))?.[1]
  return plainTextOf(found)?.split(';')[0]?.trim()
}

const reply =
  (usual: string): Native =>
  ({ tracer, args }) => {
    const [first, options] = args
    // `isHead ? null : text`
    const parts = allOf(first).filter((one) => !(one.is === 'constant' && one.value === null))
    const value = parts.length > 1 ? eitherOf(parts) : parts[0]
    const said = membersOf(options).get('status')
    // `{ status: error.code }` may be any.
    const status = statusOf(said) ?? (said && !isUndefined(said) ? 'default' : undefined)
    const mediaType = mediaTypeIn(options) ?? usual
    // `new Response(csv, { headers: { 'Content-Type': 'text/csv' } })` differs from the usual
    // `text/plain`, so `asSent` is told the type; otherwise it gets undefined.
    tracer.contract.reply({
      ...(status && { status }),
      ...(value && { value: asSent(usual === mediaType ? undefined : mediaType, value), mediaType }),
    })
    return constant(null)
  }

export const responseCalls: Knowledge['calls'] = {
  ...each('next/server.NextResponse.json Response.json', reply('application/json')),
  ...each('next/server.NextResponse Response', reply('text/plain')),
  ...each('next/server.NextResponse.redirect Response.redirect', (({ tracer, args }) => {
    tracer.contract.reply({ status: statusOf(args[1]) ?? '307' })
    return constant(null)
  }) as Native),
}
