/*
 * Checks which requests `tryOperation` sends, in which order and for which thing. Nothing goes
 * over a network: the function that sends is replaced by one that notes each request and makes up
 * the answer. The attempts of one `start` share their records, so what an earlier one has learned
 * decides what a later one asks for.
 */
import { expect, test } from 'vitest'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { verdictOf } from '../../openapi/judge/verdict'
import { findOperation } from '../../openapi/reading/operations'
import { notOurs } from './changes-others'
import { Records } from './records'
import { tryOperation } from './try-operation'

/**
 * No answer ever mentions 99. Where it turns up among the requests, the example of the document
 * was used because no known thing was at hand.
 */
const id = { name: 'id', in: 'path', required: true, schema: { type: 'integer' }, example: 99 }
/**
 * Differs from the ETag `"now"` of the answers, which shows where the value of a request came
 * from.
 */
const state = { name: 'If-Match', in: 'header', required: true, schema: { type: 'string' }, example: '"old"' }
const responses = { 200: { description: '' }, 404: { description: '' } }
const document = {
  openapi: '3.1.0',
  paths: {
    '/things': { get: { responses }, post: { responses: { 201: { description: '' } } } },
    '/things/{id}': {
      get: { parameters: [id], responses },
      put: { parameters: [id, state], responses },
      delete: { parameters: [id], responses },
    },
    '/live': { get: { responses: { 101: { description: '' } } } },
  },
} as unknown as OpenApiDocument

/** A shop that holds the thing 3. */
function start(answer: Partial<ProtocolResponse> = {}, isReadable = true) {
  // One for all attempts of a start, so their order matters.
  const records = new Records()
  const sent: string[] = []
  const attempt = (ref: string, mayChange = false) => {
    const [method = '', path = ''] = ref.split(' ')
    return tryOperation(
      document,
      findOperation(document, { path, method })!,
      records,
      mayChange,
      async (request) => {
        const thing = request.parameters.find(({ name }) => name === 'id')?.value
        const match = request.headers.find(({ name }) => name === 'If-Match')?.value
        // Parts that a request lacks are left out: a list is `GET`, a thing `GET 3`, a change `PUT
        // 7 "now"`.
        sent.push([request.method, thing, match].filter((part) => part !== undefined).join(' '))
        const isMade = request.method === 'POST'
        // Thrown after the request was noted, so a failed reading still shows in `sent`.
        if (!isMade && !isReadable) throw new Error('No answer')
        return {
          status: isMade ? 201 : 200,
          statusText: '',
          headers: { ETag: '"now"' },
          body: isMade ? '{"id": 7}' : '[{"id": 3}]',
          size: 1,
          url: 'https://a.test/',
          durationMs: 1,
          ...answer,
        } as ProtocolResponse
      },
    )
  }
  return { attempt, sent }
}

test('what a test has met it reads, what it has made it changes; and whatever is asked, never the things of others', async () => {
  const { attempt, sent } = start()
  await attempt('get /things')
  await attempt('get /things/{id}')
  expect(await attempt('delete /things/{id}')).toEqual({ skipped: notOurs })
  // Even with leave to change, it goes for 99 and not for the 3 it has read: a thing that was
  // merely met is not its own.
  await attempt('delete /things/{id}', true)
  // `splice(0)` also empties the list, so the second half starts from nothing.
  expect(sent.splice(0)).toEqual(['GET', 'GET 3', 'DELETE 99'])

  // Makes the thing 7, which from here on may be changed without leave.
  await attempt('post /things')
  await attempt('put /things/{id}')
  await attempt('delete /things/{id}')
  // What was there before is looked at first, and what a change needs to know.
  expect(sent).toEqual(['GET', 'POST', 'GET 7', 'PUT 7 "now"', 'DELETE 7'])
})

test('what a server does not tell of a state is sent as the document has it', async () => {
  const { attempt, sent } = start({ headers: {} })
  await attempt('put /things/{id}', true)
  expect(sent).toEqual(['GET 99', 'PUT 99 "old"'])

  // The list can't be read before the POST, yet the POST is sent and judged.
  const silent = start({}, false)
  expect(await silent.attempt('post /things'), 'its list can not be read').toMatchObject({
    findings: [{ passed: true }],
  })
})

test('a thing that nobody knows may be missing; what no program gets to see is not asked for', async () => {
  const { attempt, sent } = start({ status: 404 })
  const trial = await attempt('get /things/{id}')
  // The 404 is documented and 99 was a guess, so the answer proves nothing either way. A skipped
  // trial would give false here and fail too.
  expect(trial.skipped === undefined && verdictOf(trial)).toBe('unchecked')
  expect(await attempt('get /live')).toMatchObject({ skipped: expect.stringContaining('101') })
  expect(sent).toEqual(['GET 99'])
})
