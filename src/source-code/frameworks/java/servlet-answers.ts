/*
 * Turns what a handler does with its servlet response into replies of the contract. Asking for an
 * output stream or writer records a reply and hands back a stream that carries the position of
 * that reply. Later writes through the stream use the position to put a value into the same reply.
 * A content type has to be said before the stream is asked for, as the reply takes its media type
 * at that moment.
 */
import { jsonText } from '../../libraries/java-json'
import type { Contract } from '../../program/contract'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { Noted } from '../../program/once'
import { type Outside, oneOf, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { binary, each } from '../../types/basics'
import { statusOf } from '../status'

// Handlers that write their answer themselves: `void export(HttpServletResponse response)`.

const response = 'servlet.Response'

export const servletResponse: Outside = outside(response)

/** Only the running program knows of what type their answers are. */
const ofSomeType = new Noted<Contract>()

const written =
  (schema: () => typeof binary | { type: 'string' }, usual: string): Native =>
  ({ tracer }) => {
    const { contract } = tracer
    // A type noted earlier by `noteType` wins over the usual one.
    contract.reply({ schema: schema(), mediaType: contract.mediaType ?? usual })
    // Its text may be a document of any kind.
    if (usual === 'text/plain' && ofSomeType.in(tracer) === contract)
      contract.gaps.add('response-schema-unknown')
    return outside(stream, { data: { at: contract.replies.length - 1 } })
  }

/** What an answer is written to. */
const stream = 'servlet.Stream'

/** `mapper.writeValue(response.getOutputStream(), car)`, `response.getWriter().write(gson.toJson(car))` */
function fill({ contract }: Call['tracer'], to: Value | undefined, value: Value): void {
  const one = oneOf(to)
  // Anything but a stream made by `written` gives -1, which finds no reply, so the call changes
  // nothing.
  const at = one.is === 'outside' && one.path === stream ? (one.data as { at: number }).at : -1
  // The copy leaves out the general schema, as the value now says what the body is.
  const { schema: _, ...reply } = contract.replies[at] ?? { status: '' }
  if (reply.status) contract.replies[at] = { ...reply, value, mediaType: 'application/json' }
}

const write: Native = ({ tracer, self, args: [text] }) => {
  const one = oneOf(text)
  // Only text that came from a JSON library still carries the value it was made of; other text
  // leaves the reply as it was.
  if (one.is === 'outside' && one.path === jsonText) fill(tracer, self, one.data as Value)
  return unknown
}

const noteType = ({ tracer }: Call, said: Value | undefined): Value => {
  // `text/csv; charset=utf-8` becomes `text/csv`.
  const type = plainTextOf(said)?.split(';')[0]?.trim()
  if (type) tracer.contract.mediaType = type
  else ofSomeType.set(tracer, tracer.contract)
  return unknown
}

export const servletAnswers: Knowledge['calls'] = {
  ...methodsOf([stream], each('write print println append', write)),
  'any.writeValue': ({ tracer, args: [to, value = unknown] }) => {
    fill(tracer, to, value)
    return undefined
  },
  // A controller may have the response as a field.
  ...methodsOf([response, 'HttpServletResponse'], {
    getOutputStream: written(() => binary, 'application/octet-stream'),
    getWriter: written(() => ({ type: 'string' }), 'text/plain'),
    sendRedirect: ({ tracer }) => {
      tracer.contract.reply({ status: '302' })
      return unknown
    },
    sendError: ({ tracer, args }) => {
      // A status that cannot be read from the argument counts as 500.
      tracer.contract.reply({ status: statusOf(args[0]) ?? '500' })
      return unknown
    },
    setStatus: ({ tracer, args }) => {
      tracer.contract.answers(statusOf(args[0]))
      return unknown
    },
    setContentType: (call) => noteType(call, call.args[0]),
    ...each('setHeader addHeader', ((call) =>
      /^content-type$/i.test(plainTextOf(call.args[0]) ?? '')
        ? noteType(call, call.args[1])
        : unknown) as Native),
  }),
}
