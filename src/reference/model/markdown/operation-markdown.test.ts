import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from '../../../openapi/document'
import { parseOperations } from '../operations'
import { buildOperationMarkdown } from './operation-markdown'

function markdownOf(operation: Operation, rest: OpenApiDocument = {}) {
  const document = { ...rest, paths: { '/pets': { [operation.requestBody ? 'post' : 'get']: operation } } }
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
        404: { description: 'Not\n found.' },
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

- \`application/json\`: Node

Other responses: 2XX; 404 — Not found; default.

## Schemas

### Node

- \`children\` Node[]
`)
})

test('a description that forgets to end its code takes in nothing of what follows', () => {
  const text = markdownOf({
    description: 'Like this:\n```json\n{}',
    responses: { 200: { description: 'ok' } },
  })
  expect(text).toContain('```json\n{}\n```\n\n## Request')
})

test('whoever has only the text of an operation can call it', () => {
  const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const text = markdownOf(
    {
      security: [{ login: ['write'] }, { key: [] }],
      parameters: [
        {
          name: 'sort',
          in: 'query',
          description: 'The order:\n- up\n- down',
          schema: { enum: ['up', 'down'], default: 'up' },
        },
        { name: 'filter', in: 'query', content: { 'application/json': { schema: ref('Pet') } } },
      ],
      requestBody: {
        required: true,
        content: {
          'multipart/form-data': {
            schema: {
              required: ['photo'],
              properties: {
                photo: { type: 'string', format: 'binary' },
                pet: ref('Pet'),
                box: { type: 'object', properties: { size: { type: 'integer', minimum: 1 } } },
              },
            },
            encoding: { photo: { contentType: 'image/png' } },
          },
        },
      },
      responses: {
        200: { content: { 'application/json': { example: 1, schema: { type: 'integer' } } } },
        400: { content: { 'application/json': { schema: ref('Problem') } } },
        404: { content: { 'application/json': { schema: ref('Problem') } } },
      },
    },
    {
      components: {
        securitySchemes: {
          key: { type: 'apiKey', in: 'header', name: 'X-Key' },
          login: {
            type: 'oauth2',
            description: 'Ask *Anna*.',
            flows: {
              clientCredentials: { tokenUrl: 'https://a.test/token', scopes: { write: 'Change pets' } },
            },
          },
        },
        schemas: {
          Pet: {
            oneOf: [ref('Cat'), ref('Dog')],
            discriminator: { propertyName: 'kind', mapping: { cat: '#/components/schemas/Cat' } },
          },
          Cat: { properties: { lives: { $ref: '#/components/schemas/Lives' } } },
          Dog: {
            properties: {
              friends: { type: 'array', items: ref('Pet') },
              rival: { anyOf: [{ allOf: [ref('Cat')] }, { type: 'null' }] },
              master: { anyOf: [ref('Dog')], nullable: true },
            },
          },
          Lives: { type: 'integer', const: 9, description: 'As everybody knows' },
          Problem: { properties: { message: { type: ['string', 'null'] } } },
        },
      },
    },
  )
  expect(text.slice(text.indexOf('## Authentication'))).toBe(`## Authentication

Any one of these:

- OAuth 2.0 \`login\` \`write\`
  - Description — Ask *Anna*.
  - Token URL (clientCredentials): https://a.test/token
  - \`write\` — Change pets
- API key \`key\` (header: X-Key)

## Parameters

- \`sort\` string · query · one of \`up\` | \`down\` · default \`up\`

  The order:
  - up
  - down
- \`filter\` Pet · query, \`application/json\`

## Request body

- \`multipart/form-data\`: object · **required**
  - \`photo\` string (binary) · **required**
  - \`pet\` Pet
  - \`box\` object
    - \`size\` integer · minimum: 1
  - \`photo\` → \`image/png\`

## Responses

- \`200\`
  - \`application/json\`: integer
- \`400\`, \`404\`
  - \`application/json\`: Problem

## Schemas

### Cat

- \`lives\` integer · always \`9\` — As everybody knows

### Dog

- \`friends\` Pet[]
- \`rival\` Cat | null
- \`master\` Dog | null

### Pet

- \`kind\` = \`cat\`: Cat
- \`kind\` = \`Dog\`: Dog

### Problem

- \`message\` string | null
`)
})

test('schemas that refer to each other do not grow without end', () => {
  const refs = (name: string) => Array.from({ length: 9 }, () => ({ $ref: `#/components/schemas/${name}` }))
  const names = Array.from({ length: 18 }, (_, at) => `S${at}`)
  const schemas = Object.fromEntries(names.map((name, at) => [name, { anyOf: refs(`S${at + 1}`) }]))
  const content = { 'application/json': { schema: refs('S0')[0]! } }
  const text = markdownOf({ responses: { 200: { content } } }, { components: { schemas } })
  expect(text).toContain('### S16')
  expect(text.length).toBeLessThan(2000)
})

test('an operation of another protocol reads as its messages', () => {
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
})

test('the schema of a message is whole, and only a circle is left to look up', () => {
  const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const text = markdownOf(
    { 'x-websocket': { url: 'wss://a.example', messages: [{ name: 'Say', requestSchema: ref('Line') }] } },
    {
      components: {
        schemas: {
          Line: { properties: { by: ref('User'), answerTo: ref('Line') } },
          User: { properties: { name: { type: 'string' } } },
        },
      },
    },
  )
  const [, schema] = /### Say · Request schema\n\n```json\n(.*?)\n```/s.exec(text)!
  expect(JSON.parse(schema!)).toEqual({
    properties: { by: { properties: { name: { type: 'string' } } }, answerTo: ref('Line') },
  })
  expect(text).toContain('## Schemas\n\n### Line')
})

const secret = 'hunter2-4711'
const header = { name: 'X-Api-Key', in: 'header', schema: { type: 'string' }, example: secret }
const login = { user: 'anna', password: secret }

test.each<[string, Operation, kept: string]>([
  ['a header', { parameters: [header] }, "'X-Api-Key: {{X-Api-Key}}'"],
  [
    'a request body',
    { requestBody: { content: { 'application/json': { example: login } } } },
    '"password": "{{password}}"',
  ],
  [
    'a response example',
    { responses: { 200: { content: { 'application/json': { example: { id: 7, access_token: secret } } } } } },
    '"id": 7,\n  "access_token": "[redacted]"',
  ],
  [
    'what stands under a name beside it',
    {
      'x-mcp': {
        headers: [
          { name: 'X-Api-Key', value: secret },
          { name: 'Accept', value: 'text/plain' },
        ],
      },
    },
    '"value": "text/plain"',
  ],
  [
    'the address of a server, and a key in a query',
    {
      servers: [{ url: `https://anna:${secret}@a.example/?token=${secret}` }],
      parameters: [
        { name: 'appid', in: 'query', example: secret },
        { name: 'session', in: 'cookie', example: secret },
        { name: 'X-Auth', in: 'header', example: secret },
        { name: 'code', in: 'query', example: 'DE' },
      ],
    },
    'code=DE',
  ],
  [
    'the key of a query',
    { parameters: [{ name: 'apiKey', in: 'query', example: secret }] },
    'apiKey={{apiKey}}',
  ],
  [
    'a variable of a server',
    {
      servers: [
        {
          url: 'https://a.example/{region}/{apiToken}',
          variables: { region: { default: 'eu' }, apiToken: { default: secret } },
        },
      ],
    },
    'https://a.example/eu/{{apiToken}}/pets',
  ],
  [
    'a message about one',
    {
      responses: {
        422: { content: { 'text/plain': { example: `password: must be long\npassword: ${secret}` } } },
      },
    },
    'password: must be long',
  ],
  [
    'a description',
    { description: `Try https://anna:${secret}@a.example with Basic authentication, or -u anna:${secret}.` },
    'Try https://a.example with Basic authentication, or -u anna:[redacted]',
  ],
  [
    'code in a description',
    {
      description: `Password: at-least-eight-letters\n\n~~~\n{"password": "${secret}"}\n~~~\n\nOr /?access_token=${secret}&page=2`,
    },
    'Password: at-least-eight-letters\n\n~~~\n{"password": "[redacted]"}\n~~~\n\nOr /?access_token=[redacted]&page=2',
  ],
  [
    'an example in a schema',
    {
      responses: {
        200: {
          content: {
            'application/json': {
              schema: {
                properties: { password: { type: 'string', description: 'At least 8', default: secret } },
              },
            },
          },
        },
      },
    },
    'default `[redacted]` — At least 8',
  ],
  [
    'the values that a schema allows or shows',
    {
      responses: {
        200: {
          content: {
            'application/json': {
              schema: {
                properties: {
                  private_key: { example: secret },
                  api_key: { enum: ['YOUR_API_KEY', 'none given'], default: 'none given' },
                },
              },
            },
          },
        },
      },
    },
    'one of `YOUR_API_KEY` | `none given` · default `none given`',
  ],
  [
    'a short name, and a cookie that is written with signs',
    {
      description: `~~~\ncurl -H 'Cookie: sid=s%3A${secret}%2Fx' a.test\n~~~`,
      responses: {
        200: {
          content: {
            'application/json': {
              example: {
                DB_PASS: secret,
                pwd: secret,
                pin: 7,
                password: 4711,
                authorization_decision: 'APPROVED',
              },
            },
          },
        },
      },
    },
    '"pin": 7,\n  "password": 4711,\n  "authorization_decision": "APPROVED"',
  ],
  [
    'what a local server is started with',
    {
      'x-mcp': {
        command: 'pets',
        env: { API_TOKEN: secret, LANG: 'en' },
        args: [`--token=${secret}`, '--api-key', secret],
      },
    },
    '"API_TOKEN": "[redacted]",\n    "LANG": "en"',
  ],
  [
    'the address and the messages of a connection',
    {
      'x-websocket': {
        url: `wss://a.example/chat?token=${secret}&room=7`,
        messages: [{ type: 'json', body: JSON.stringify(login), response: login }],
      },
      parameters: [header],
    },
    'wss://a.example/chat?token=[redacted]&room=7',
  ],
  [
    'a query',
    { 'x-graphql': { query: `mutation ($token: String!) { login(password: "${secret}") }` } },
    'mutation ($token: String!) { login(password: \\"[redacted]\\") }',
  ],
])('no secret gets out with %s', (_, operation, kept) => {
  const text = markdownOf(operation)
  expect(text).toContain(kept)
  expect(text).not.toContain(secret)
})

test.each(['<token>', 'Bearer YOUR_API_KEY', '$API_KEY', 'sk-xxxx', '****', 'eyJh...', 'password'])(
  '%s tells no secret, but what belongs there',
  (password) => {
    const json = { 'application/json': { example: { password } } }
    const text = { 'text/plain': { example: `password=${password}` } }
    expect(markdownOf({ responses: { 200: { content: json } } })).toContain(`"password": "${password}"`)
    expect(markdownOf({ responses: { 200: { content: text } } })).toContain(`password=${password}`)
  },
)
