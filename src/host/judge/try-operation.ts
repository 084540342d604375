import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument } from '../../openapi/document'
import { finding, type Judgement } from '../../openapi/judge/verdict'
import type { PlacedOperation } from '../../openapi/operations-of'
import type { SnippetRequest } from '../../snippets/request'
import { exampleRequest } from './example-request'
import { judge } from './judge'
import type { Records } from './records'
import { readers } from './turns'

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
  const { method, path } = placed
  const find = readers.includes(method) ? records.any : records.own
  const request = exampleRequest(document, placed)
  const guesses: string[] = []
  const parameters = request.parameters.map((parameter) => {
    if (parameter.in !== 'path') return parameter
    const value = find(path, parameter.name)
    if (value === undefined) guesses.push(parameter.name)
    return value === undefined ? parameter : { ...parameter, value }
  })
  if (method === 'delete' && guesses.length > 0) {
    const reason = `Only what the test has made is deleted, and nothing has made ${guesses.join(', ')}.`
    return { findings: [finding('there is something to delete', [], [reason])] }
  }
  const response = await send({ ...request, parameters })
  const { status, headers, body } = response
  const sent = Object.fromEntries(parameters.map(({ name, value }) => [name, value]))
  records.learn(placed, sent, status, { answer: tryJson(body), location: [headers.location].flat()[0] })
  return { ...judge(document, placed, response, { guesses }), response }
}
