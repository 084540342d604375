import { recordOf } from '../../base/record'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { finding, type Judgement, judgedKinds, statusFinding } from '../../openapi/judge/verdict'
import type { PlacedOperation } from '../../openapi/reading/operations'
import { headerKey } from '../../snippets/outgoing'
import type { SnippetRequest } from '../../snippets/request'
import { exampleRequest } from './example-request'
import { judge } from './judge'
import type { Records } from './records'
import { readers } from './turns'

/** Others follow these by themselves, or keep them. */
const neverSeen = /^(?:1(?:\d\d|XX)|407)$/

function withAccept(request: SnippetRequest): SnippetRequest {
  const { parameters, headers } = request
  if (headers.some(({ name }) => headerKey(name) === 'accept')) return request
  const accept = { name: 'Accept', in: 'header', value: judgedKinds }
  return { ...request, parameters: [...parameters, accept], headers: [...headers, accept] }
}

export interface Trial extends Judgement {
  /** Absent where nothing was sent. */
  response?: ProtocolResponse
}

/** Sends the request that a document describes, for a thing of the test's own where there is one, and judges the answer. */
export async function tryOperation(
  document: OpenApiDocument,
  placed: PlacedOperation,
  records: Records,
  send: (request: SnippetRequest) => Promise<ProtocolResponse>,
): Promise<Trial> {
  const { method, path, operation } = placed
  const codes = Object.keys(recordOf(operation.responses))
  if (codes.length > 0 && codes.every((code) => neverSeen.test(code))) {
    return {
      findings: [finding(statusFinding, [], [`No program gets to see the status ${codes.join(', ')}.`])],
    }
  }
  const find = readers.includes(method) ? records.any : records.own
  const { request, guesses } = aimed(withAccept(exampleRequest(document, placed)), find)
  // The last name in the path is that of the thing.
  const thing = /.*\{([^{}]+)\}/.exec(path)?.[1] ?? ''
  if (method === 'delete' && guesses.includes(thing)) {
    const reason = `Only what the test has made is deleted, and nothing has made ${thing}.`
    return { findings: [finding('there is something to delete', [], [reason])] }
  }
  const response = await send(request)
  records.learn(placed, request, response)
  return { ...judge(document, placed, response, guesses), response }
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
