import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from '../../../openapi/document'
import { parseOperations } from '../operations'
import { buildOperationMarkdown } from './operation-markdown'

function markdownOf(operation: Operation, rest: OpenApiDocument = {}) {
  const document = { ...rest, paths: { '/pets': { get: operation } } }
  return buildOperationMarkdown(document, parseOperations(document)[0]!)
}

test('an operation reads as its program, its best response, and the others in a line', () => {
  const Node = { properties: { children: { type: 'array', items: { $ref: '#/components/schemas/Node' } } } }
  const text = markdownOf(
    {
      summary: 'List\npets',
      description: 'All of them.',
      deprecated: true,
      responses: {
        404: { description: 'Not\n found' },
        default: {},
        201: { content: { 'application/json': { schema: { $ref: '#/components/schemas/Node' } } } },
        '2XX': {},
      },
    },
    {
      servers: [{ url: 'https://{host}', variables: { host: { default: 'a.example' } } }],
      components: { schemas: { Node } },
    },
  )
  expect(text).toMatch(
    /^# List pets\n\nGET \/pets\n\nAll of them\.\n\n\*\*Deprecated\.\*\*\n\n## Request\n\n```bash\ncurl /,
  )
  expect(text).toContain("'https://a.example/pets'")
  expect(text.slice(text.indexOf('## Response'))).toBe(`## Response (201)

Response structure:

\`\`\`json
${JSON.stringify(Node, null, 2)}
\`\`\`

Other responses: 2XX; 404 — Not found; default.
`)
})

test('an operation of another protocol reads as its messages, without secrets', () => {
  const text = markdownOf({
    summary: 'Chat',
    'x-websocket': {
      url: 'wss://a.example',
      messages: [{ type: 'json', body: '{"a":"````"}', response: 'hello' }, { name: 'Bye' }],
    },
  })
  expect(text).toBe(`# Chat

WEBSOCKET /pets

Endpoint: wss://a.example

## Message 1

Type: json

### Message

\`\`\`\`\`json
{"a":"\`\`\`\`"}
\`\`\`\`\`

### Response example

\`\`\`text
hello
\`\`\`

## Bye

Type: text

### Message

\`\`\`text

\`\`\`

### Response example

No response example saved.
`)
  const mcp = markdownOf({ 'x-mcp': { command: 'pets', env: { API_TOKEN: 'abc', LANG: 'en' } } })
  expect(mcp).toContain('"API_TOKEN": "[redacted]",\n    "LANG": "en"')
})
