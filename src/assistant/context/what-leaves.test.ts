import { expect, test } from 'vitest'
import { createHostedProvider } from '../../ai/hosted-provider'
import { AiChatClient } from '../../ai/model/chat-client'
import { fitToLeave } from '../../ai/model/fit-to-leave'
import { httpResponse, type PostOptions } from '../../ai/model/transport'
import type { PatchOp } from '../../chat/model/cards'
import { historyOf } from '../../chat/model/history'
import { seenBy } from '../../chat/model/proposal/proposal-conflict'
import { designDataModel } from '../../datamodel/designs/design-data-model'
import type { OpenApiDocument } from '../../openapi/document'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { digestFor } from '../../openapi/inventory/question-digest'
import { parseSpec } from '../../openapi/parse-spec'
import { operationDetails } from './operation-details'
import { budgetSpecForPrompt } from './spec-budget'

const secrets = [
  ...[
    'hunter22',
    'c0ffee5eed1234',
    'ghp_16C7e42F292c6912E7710c838347Ae178B4a',
    'q7Rt9vBx2LmZ',
    'w8Yk3nPd5JsQ',
  ],
  ...['eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl', 'u4Hg6tFc9XzV', 'k2Nb7mWq4RjT'],
]
const document = `openapi: 3.1.0
info:
  title: Shop
  version: "1"
  description: 'Try: curl -u ana:${secrets[3]} https://api.example.com'
servers:
  - url: https://ana:${secrets[0]}@api.example.com/?api_key=${secrets[1]}
  - url: https://{token}.example.com
    variables: { token: { default: ${secrets[6]} } }
paths:
  /orders:
    get:
      summary: List orders with ${secrets[2]}
      x-websocket: { url: wss://live.example.com, headers: { Authorization: Bearer ${secrets[4]} } }
      parameters:
        - { name: X-Api-Key, in: header, schema: { type: string }, example: ${secrets[7]} }
      responses:
        200:
          description: All of them
          content: { application/json: { example: { session: { token: ${secrets[5]} } } } }
`

test('what a tool was called with leaves without what another text tells to be a secret', () => {
  const call = { name: 'a', arguments: JSON.stringify({ value: secrets[3], why: 'say "hi"' }) }
  const messages = [
    { role: 'user', content: `curl -u ana:${secrets[3]} https://api.example.com` },
    { role: 'assistant', content: null, tool_calls: [{ function: call }] },
  ]
  const left = JSON.parse(fitToLeave(JSON.stringify({ messages }), []))
  expect(JSON.stringify(left)).not.toContain(secrets[3])
  expect(JSON.parse(left.messages[1].tool_calls[0].function.arguments).why).toBe('say "hi"')
})

/** What the designer of tables is asked. */
async function databaseQuestion(): Promise<string> {
  let asked = ''
  const post = async (_: string, { body }: PostOptions) => {
    asked = JSON.parse(body).messages.at(-1).content
    return httpResponse(503, '', '')
  }
  const client = new AiChatClient({ ...createHostedProvider(), apiKey: 'key' }, { post })
  const ask = { spec: document, dialect: 'mysql', instructions: '', language: 'en' }
  await designDataModel(client, { ...ask, signal: new AbortController().signal }).catch(() => {})
  return asked
}

test('whatever of a document a model gets to know, no secret is in it', async () => {
  const parsed = parseSpec(document).document as OpenApiDocument
  const inventory = buildApiInventory(parsed)!
  const { spec, targetContext } = budgetSpecForPrompt(document, undefined, 'GET /orders')
  const parameter = ['paths', '/orders', 'get', 'parameters', '0']
  const ops: PatchOp[] = [
    { op: 'add', path: ['a', 'b', 'apiKey'], value: { password: secrets[0], note: secrets[2] } },
    // What a proposal leaves unsaid is filled in from the document.
    { op: 'replace', path: ['paths', '/orders', 'get'], value: parsed.paths!['/orders']!.get },
    { op: 'replace', path: [...parameter, 'example'], value: '1' },
    { op: 'remove', path: ['servers', '1', 'variables', 'token', 'default'] },
  ]
  const affects = { paths: [], resources: [] }
  const applied = {
    type: 'patch' as const,
    summary: '',
    ops,
    affects,
    seen: seenBy(parsed, ops),
    status: 'applied' as const,
  }
  const said = { id: '1', role: 'assistant' as const, content: `Use ${secrets[2]}.`, timestamp: 1 }
  const contents = [
    ...[spec, targetContext!, digestFor(inventory, 'orders')],
    operationDetails(parsed, ['GET /orders']),
    historyOf([{ ...said, cards: [applied] }], '').turns[0]!.content,
    await databaseQuestion(),
  ]
  const messages = contents.map((content) => ({ role: 'system', content }))
  const left: typeof messages = JSON.parse(fitToLeave(JSON.stringify({ messages }), [])).messages
  for (const { content } of left) {
    expect(
      secrets.filter((secret) => content.includes(secret)),
      content,
    ).toEqual([])
  }
  // What a model needs is still there.
  expect(left[0]!.content).toContain('description: All of them')
  expect(JSON.parse(left[1]!.content)).toMatchObject({ target: 'GET /orders' })
  expect(JSON.parse(left[2]!.content)).toMatchObject({ title: 'Shop', endpointCount: 1 })
  expect(left.at(-1)!.content).toContain('description: All of them')
})
