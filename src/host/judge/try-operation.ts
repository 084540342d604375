import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { type Judgement, judgedKinds } from '../../openapi/judge/verdict'
import { operationProtocol } from '../../openapi/operation-protocol'
import { findOperation, type PlacedOperation } from '../../openapi/reading/operations'
import { headerOf } from '../../scenario/model/run/answer'
import { headerKey } from '../../snippets/outgoing'
import type { SnippetParameter, SnippetRequest } from '../../snippets/request'
import { changesOthers, notOurs } from './changes-others'
import { exampleRequest } from './example-request'
import { withFreshValues } from './fresh-values'
import { judge } from './judge'
import type { Records } from './records'
import { isCollection, readers } from './turns'

/** Others follow these by themselves, or keep them. */
const neverSeen = /^(?:1(?:\d\d|XX)|407)$/

function withAccept(request: SnippetRequest): SnippetRequest {
  const { parameters, headers } = request
  if (headers.some(({ name }) => headerKey(name) === 'accept')) return request
  const accept = { name: 'Accept', in: 'header', value: judgedKinds }
  return { ...request, parameters: [...parameters, accept], headers: [...headers, accept] }
}

/** Why nothing was sent, or what the answer is worth. */
export type Trial = { skipped: string } | (Judgement & { response: ProtocolResponse; skipped?: undefined })

/**
 * Sends the request that a document describes, for a thing of the test's own where there is one, and judges the answer.
 *
 * @param mayChange whether somebody has asked for this one whatever it changes or deletes
 */
export async function tryOperation(
  document: OpenApiDocument,
  placed: PlacedOperation,
  records: Records,
  mayChange: boolean,
  send: (request: SnippetRequest, placed: PlacedOperation) => Promise<ProtocolResponse>,
): Promise<Trial> {
  const codes = Object.keys(recordOf(placed.operation.responses))
  if (codes.length > 0 && codes.every((code) => neverSeen.test(code)))
    return { skipped: `No program gets to see the status ${codes.join(', ')}.` }
  if (!mayChange && changesOthers(document, placed, records)) return { skipped: notOurs }

  const find = readers.includes(placed.method) ? records.any : records.own
  const example = withFreshValues(document, placed, exampleRequest(document, placed))
  const { request: plain, guesses } = aimed(withAccept(example), find)
  const request = await withCurrentState(document, plain, send)
  const adds = placed.method === 'post' && isCollection(placed.path, Object.keys(document.paths ?? {}))
  // One that can't be read tells nothing.
  const before = adds ? await readThere(document, request, send).catch(() => undefined) : undefined
  const response = await send(request, placed)
  records.learn(placed, request, response, tryJson(before?.body ?? ''))
  const headers = Object.fromEntries(request.headers.map(({ name, value }) => [name, value]))
  return { ...judge(document, placed, response, headers, guesses), response }
}

type Send = Parameters<typeof tryOperation>[4]

/** What is at the address of a request before it goes out, where the document says how to read it. */
async function readThere(
  document: OpenApiDocument,
  request: SnippetRequest,
  send: Send,
): Promise<ProtocolResponse | undefined> {
  const reader = findOperation(document, { path: request.path, method: 'get' })
  if (!reader || operationProtocol(reader.operation) !== 'http') return undefined
  const inPath = request.parameters.filter((each) => each.in === 'path')
  const reading = exampleRequest(document, reader)
  const others = reading.parameters.filter((each) => each.in !== 'path')
  return send({ ...reading, parameters: [...inPath, ...others] }, reader)
}

/** Some servers change a thing only for those who know its latest state: it is read just before. */
async function withCurrentState(
  document: OpenApiDocument,
  request: SnippetRequest,
  send: Send,
): Promise<SnippetRequest> {
  const isState = ({ name }: SnippetParameter) => headerKey(name) === 'if-match'
  if (!request.headers.some(isState)) return request
  const state = headerOf((await readThere(document, request, send))?.headers ?? {}, 'etag')
  if (state === undefined) return request
  const told = (each: SnippetParameter) => (isState(each) ? { ...each, value: state } : each)
  return { ...request, parameters: request.parameters.map(told), headers: request.headers.map(told) }
}

/** The request for things that are known to be there, and the names of those that nobody knows. */
function aimed(
  request: SnippetRequest,
  find: Records['any'],
): { request: SnippetRequest; guesses: string[] } {
  const guesses: string[] = []
  const parameters = request.parameters.map((parameter) => {
    if (parameter.in !== 'path') return parameter
    const value = find(request.path, parameter.name)
    if (value === undefined) guesses.push(parameter.name)
    return value === undefined ? parameter : { ...parameter, value }
  })
  return { request: { ...request, parameters }, guesses }
}
