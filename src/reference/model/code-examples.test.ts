/*
 * Covers the examples shown to a reader: sample bodies for responses, and programs or gRPC
 * descriptions for calling an agent. The response tests feed media types to the sampler and
 * compare name, label and printed body. The agent tests first parse a one-operation document,
 * since the request functions work on parsed operations.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import type { Operation, Response } from '../../openapi/document'
import { parseOperations } from './operations'
import { grpcAgentCall, requestProgram } from './request-example'
import { responseExamples } from './response-examples'

/**
 * Refers to itself through "parents", so a sampler that followed each reference would never end.
 */
const Pet = {
  required: ['id'],
  properties: {
    id: { type: 'integer', format: 'int64' },
    name: { type: ['string', 'null'], examples: ['Rex'] },
    born: { type: 'string', format: 'date' },
    parents: { type: 'array', items: { $ref: '#/components/schemas/Pet' } },
    home: { oneOf: [{ type: 'boolean' }, { type: 'string' }] },
  },
}
const document = {
  components: { schemas: { Pet }, examples: { rex: { summary: 'A dog', value: { name: 'Rex' } } } },
}
/**
 * The sample expected for Pet: the written example for the name, an empty list where the schema
 * would repeat itself, and the first alternative, a boolean, for the home.
 */
const pet = { id: 0, name: 'Rex', born: '2025-01-01', parents: [], home: true }

// The expected entries are name, label and value. An unnamed example is called "default" and has
// an empty label; a named one without a summary is labelled by its name.
test.each<[string, JsonObject | undefined, [name: string, label: string, value: unknown][]]>([
  [
    'its example before all others',
    { example: null, examples: { a: { value: 1 } } },
    [['default', '', null]],
  ],
  [
    'its named examples, but for those that stand elsewhere',
    {
      examples: {
        rex: { $ref: '#/components/examples/rex' },
        far: { externalValue: 'https://a.test' },
        tom: { value: {} },
      },
    },
    [
      ['rex', 'A dog', { name: 'Rex' }],
      ['tom', 'tom', {}],
    ],
  ],
  ['a sample of its schema', { schema: { $ref: '#/components/schemas/Pet' } }, [['default', '', pet]]],
  ['nothing of a schema that is not there', { schema: { $ref: '#/gone' } }, [['default', '', null]]],
  ['one event of a stream', { itemSchema: { enum: ['paid'] } }, [['default', '', 'paid']]],
  ['nothing without a body', undefined, []],
])('a response shows %s', (_, media, expected) => {
  const response: Response = { description: '', ...(media && { content: { 'application/json': media } }) }
  // Texts are shown bare, as "paid" without quotes; everything else, null included, is printed as
  // indented JSON.
  const shown = expected.map(([name, label, value]) => ({
    name,
    label,
    body: typeof value === 'string' ? value : JSON.stringify(value, null, 2),
  }))
  expect(responseExamples(document, response)).toEqual(shown)
})

test('a schema that holds many others gives a sample of bearable size', () => {
  // Each of the 40 schemas holds all 40, so three levels down a full sample would already have 40
  // × 40 × 40 = 64,000 members. Stopping at repeated schemas alone would not keep it small.
  const names = Array.from({ length: 40 }, (_, index) => `s${index}`)
  const properties = Object.fromEntries(names.map((name) => [name, { $ref: `#/components/schemas/${name}` }]))
  const schemas = Object.fromEntries(names.map((name) => [name, { type: 'object', properties }]))
  const content = { 'application/json': { schema: { $ref: '#/components/schemas/s0' } } }
  const [example] = responseExamples({ components: { schemas } }, { content })
  expect(example!.body.length).toBeLessThan(100_000)
})

const operationOf = (operation: Operation) => {
  const whole = { paths: { '/agent': { post: operation } } }
  return [whole, parseOperations(whole)[0]!] as const
}

test('an agent is called over HTTP, or described where only gRPC leads to it', () => {
  const shell = { language: 'shell', client: 'curl' }
  // With no binding written the agent counts as JSON-RPC, so there is no gRPC description, and the
  // generated envelope supplies "SendMessage".
  const [whole, agent] = operationOf({ 'x-a2a': { endpoint: 'https://agent.test/a2a' } })
  expect(grpcAgentCall(agent, '')).toBeUndefined()
  expect(requestProgram(whole, agent, '', shell)).toEqual({
    code: expect.stringContaining('"method": "SendMessage"'),
  })

  // Only the request comes from the example; the method is a default and the endpoint is the
  // server URL passed in.
  const [, remote] = operationOf({ 'x-a2a': { binding: 'GRPC', example: { id: 1 } } })
  expect(JSON.parse(grpcAgentCall(remote, 'https://agent.test')!)).toEqual({
    endpoint: 'https://agent.test',
    service: 'a2a.v1.A2AService',
    method: 'SendMessage',
    request: { id: 1 },
  })

  // A reference that leads nowhere comes back as a problem to show, not as an exception.
  const [broken, unfinished] = operationOf({ requestBody: { $ref: '#/gone' } })
  expect(requestProgram(broken, unfinished, '', shell)).toEqual({ problem: 'Broken reference: #/gone' })
})
