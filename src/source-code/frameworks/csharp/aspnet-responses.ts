import type { Contract, Reply } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { oneOf, plainTextOf, shaped, unknown } from '../../program/values'
import { binary, each, string } from '../../types/basics'
import { statusOf } from '../status'
import { jsonIn } from './aspnet-json'

// Handlers may write their answer themselves: `context.Response.StatusCode = 201; await context.Response.WriteAsJsonAsync(car);`

/** The status that code has set last. */
const statuses = new WeakMap<Contract, string>()
const written = new WeakSet<Contract>()

/** Whether code has written an answer itself that is no error. */
export const hasWritten = (contract: Contract): boolean => written.has(contract)

/** `Response.ContentType = "application/xml"` */
const types = new WeakMap<Contract, string>()
export const typeSet = (contract: Contract): string | undefined => types.get(contract)

/** Lines between a status and what is written with it. */
const nearest = 8

/** What code for errors writes, whatever status it has set. */
const caught = new WeakMap<Contract, Partial<Reply>[]>()
export function catching(contract: Contract): readonly Partial<Reply>[] {
  const all: Partial<Reply>[] = []
  caught.set(contract, all)
  return all
}

/** The status that was set just before, in the same lines. */
function statusBefore({ program, contract }: Tracing, { module: { path }, line }: Call): string | undefined {
  const above = program.excerpt(path, Math.max(1, line - nearest), line - 1)
  const isSet = /\bStatusCode\s*=(?!=)(?![\s\S]*(?:\breturn\b|\bbreak;|\bStatusCode\s*=(?!=)))/.test(above)
  return isSet ? statuses.get(contract) : undefined
}

/** `Response.StatusCode = 400; return Json(errors);` */
export function statusOnTheWay({
  tracer: { program, contract },
  module: { path },
  line,
}: Call): string | undefined {
  const before = program
    .excerpt(path, Math.max(1, line - nearest), line)
    .replace(/\breturn\b(?![\s\S]*\breturn\b)[\s\S]*/, '')
  return /\bStatusCode\s*=(?!=)[^;{}]*;[^;{}]*$/.test(before) ? statuses.get(contract) : undefined
}

/** Those that were set whatever the request holds: what is given back then has this status. */
const sure = new WeakMap<Contract, string>()
export const usualStatus = (contract: Contract): string => sure.get(contract) ?? '200'

/** On some way: what is given back on the others has the usual status. */
const setStatus: Native = ({ tracer: { contract, isCertain }, args }) => {
  const status = statusOf(args[0])
  // `response.StatusCode = (int)result.Status`: only the running program knows.
  statuses.set(contract, status ?? 'default')
  if (!status) return undefined
  if (isCertain && status < '400') sure.set(contract, status)
  if (status >= '400') contract.replies.push({ status })
  return undefined
}

const write =
  (usual?: { mediaType: string; isFile?: true }): Native =>
  (call) => {
    const { contract } = call.tracer
    const status = statusBefore(call.tracer, call) ?? '200'
    const errors = caught.get(contract)
    if (/^[45]/.test(status) && !errors) return unknown
    // `response.WriteAsync(JsonSerializer.Serialize(car))`
    const held = usual && !usual.isFile ? jsonIn(call.tracer, call.args[0]) : undefined
    const mediaType = held || !usual ? 'application/json' : (typeSet(contract) ?? usual.mediaType)
    // A text that is said to be JSON holds something that can't be told.
    const isOpen = !held && usual && !usual.isFile && mediaType.endsWith('json')
    const plain = usual ? shaped(usual.isFile ? binary : string) : (call.args[0] ?? unknown)
    const reply = { value: held ?? (isOpen ? unknown : plain), mediaType }
    errors?.push(reply)
    if (errors) return unknown
    written.add(contract)
    contract.reply({ status, ...reply })
    return unknown
  }

/** `context.SignOutAsync("oidc")` goes on to where people signed in; cookies alone are only taken away. */
const signOut: Native = ({ tracer: { contract }, args }) => {
  const isElsewhere = args.some((one) => {
    const scheme = oneOf(one)
    const name = plainTextOf(scheme) ?? (scheme.is === 'outside' ? scheme.path : '')
    return /oidc|OpenId|saml|WsFederation/i.test(name)
  })
  if (!isElsewhere) return undefined
  written.add(contract)
  contract.reply({ status: '302' })
  return unknown
}

/** `context.WebSockets.AcceptWebSocketAsync()`: from there on, a WebSocket is open. */
const upgraded: Native = ({ tracer: { contract, isCertain } }) => {
  written.add(contract)
  contract.reply({ status: '101' })
  contract.isUpgraded ||= isCertain
  return unknown
}

export const responses: Record<string, Native> = {
  'HttpContext.WebSockets.AcceptWebSocketAsync': upgraded,
  ...each('any.SignOutAsync HttpContext.SignOutAsync', signOut),
  'HttpResponse.StatusCode=': setStatus,
  'HttpResponse.ContentType=': ({ tracer: { contract }, args }) => {
    const type = plainTextOf(args[0])
    if (type) types.set(contract, type.replace(/\s*;.*/, ''))
    return undefined
  },
  ...methodsOf<Native>(['HttpResponse'], {
    WriteAsJsonAsync: write(),
    WriteAsync: write({ mediaType: 'text/plain' }),
    ...each(
      'SendFileAsync Body.WriteAsync Body.CopyToAsync',
      write({ mediaType: 'application/octet-stream', isFile: true }),
    ),
    Redirect: ({ tracer: { contract } }) => {
      written.add(contract)
      contract.reply({ status: '302' })
      return unknown
    },
  }),
}
