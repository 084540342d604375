import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { normalizeSpecForPreview } from './normalize-for-preview'
import { dumpSpecForPublishing, publishedDocument } from './published-document'

const text = `
paths:
  /pets:
    get:
      externalUrl: http://localhost
      x-korrindal-request: {url: http://localhost}
      parameters:
        - {name: id, in: query}
        - {name: filter, in: query, content: {application/json: {}}}
      requestBody: {content: {application/json: {example: {}}}}
      responses:
        200: {$ref: '#/components/responses/Pet'}
    additionalOperations:
      COPY: {parameters: [{name: to, in: header}]}
  /none: null
`

test('a document in progress gets the schemas that the viewer needs, and the original stays', () => {
  const document = parseSpecCached(text) as OpenApiDocument
  const shown = normalizeSpecForPreview(document)
  expect(shown.paths).toEqual({
    '/pets': {
      get: {
        parameters: [
          { name: 'id', in: 'query', schema: { type: 'string' } },
          { name: 'filter', in: 'query', content: { 'application/json': {} } },
        ],
        requestBody: { content: { 'application/json': { example: {}, schema: {} } } },
        responses: { 200: { $ref: '#/components/responses/Pet' } },
      },
      additionalOperations: {
        COPY: { parameters: [{ name: 'to', in: 'header', schema: { type: 'string' } }] },
      },
    },
    '/none': null,
  })
  expect(document).toEqual(parseSpecCached(`${text}\n`))
  expect(normalizeSpecForPreview(parseSpecCached(text) as OpenApiDocument)).toBe(shown)
})

test('a document of OpenAPI 2.0 stays one', () => {
  const parameters = [{ name: 'id', in: 'query', type: 'integer' }]
  const paths = { '/pets': { get: { parameters, responses: { 200: { description: 'OK' } } } } }
  expect(normalizeSpecForPreview({ swagger: '2.0', paths }).paths).toEqual(paths)
})

test('what is published holds neither our notes nor what opens doors', () => {
  const text = `
    servers:
      - {url: 'https://me:k5x5Zq8@{host}:8443/{apiToken}?key=1&token=k5x6Zq8', variables: {apiToken: {default: k5x7Zq8}, host: {default: token.test}}}
    components: {schemas: {A: &a {maximum: 9223372036854775807, x-ai-inferred: true, __proto__: {x: 1}}, B: *a, CardToken: {required: [address_line1]}}}
    paths:
      /tools:
        x-korrindal-scan: {}
        get:
          description: 'Send Authorization: Bearer k2J9dkcl20dkLL, after DB_PASS=hunter22x'
          responses:
            default:
              headers: {X-Api-Key: {schema: {type: string, example: k5x8Zq8}}}
              content: {text/plain: {examples: {default: {value: 'token: k5x9Zq8'}, none: {value: 'token: <token>'}, xml: {value: '<a pwd="k5x10Zq8"/>'}}}}
        post:
          x-mcp: {command: npx, env: {API_KEY: k5x1Zq8, LOG: all}}
          x-websocket: {url: 'wss://me:k5x2Zq8@a.test/?token=k5x3Zq8&room=1', headers: {Authorization: k5x4Zq8, Accept: any}}
  `
  expect(dumpSpecForPublishing(parseSpecCached(text), text)).toBe(`servers:
  - url: https://{host}:8443/{apiToken}?key=1&token=[redacted]
    variables:
      apiToken:
        default: '[redacted]'
      host:
        default: token.test
components:
  schemas:
    A: &ref_0
      maximum: 9223372036854775807
      __proto__:
        x: 1
    B: *ref_0
    CardToken:
      required:
        - address_line1
paths:
  /tools:
    get:
      description: 'Send Authorization: Bearer [redacted], after DB_PASS=[redacted]'
      responses:
        default:
          headers:
            X-Api-Key:
              schema:
                type: string
                example: '[redacted]'
          content:
            text/plain:
              examples:
                default:
                  value: 'token: [redacted]'
                none:
                  value: 'token: <token>'
                xml:
                  value: <a pwd="[redacted]"/>
    post:
      x-mcp:
        command: npx
        env:
          API_KEY: '[redacted]'
          LOG: all
      x-websocket:
        url: wss://a.test/?token=[redacted]&room=1
        headers:
          Authorization: '[redacted]'
          Accept: any
`)
})

test('nor do members that other programs read, and examples of what a request proves itself with', () => {
  const random = 'h7Gf53kLmn0Q'
  const published = (value: string, key: string) => ({
    'x-client': {
      user: 'me',
      password: value,
      headers: [{ key: 'X-Api-Key', value }],
      token_type: 'mac',
    },
    'x-codeSamples': [{ lang: 'shell', source: `curl -u me:${value} a.test?page=2` }],
    servers: [
      { url: 'https://{key}.a.test', variables: { key: { default: key }, region: { default: 'eu-1' } } },
    ],
    paths: {
      '/a': {
        parameters: [
          { name: 'appid', in: 'query', example: key },
          { name: 'token', in: 'query', 'x-example': value },
          { name: 'sort_key', in: 'query', example: 'created_at_1' },
        ],
      },
    },
    'x-webhooks': { a: { post: { description: 'The password: changed' } } },
  })
  expect(publishedDocument(published('w0rd-4Me', random))).toEqual(published('[redacted]', '[redacted]'))
  // What is only a word gives nothing away.
  expect(publishedDocument(published('word', 'eu-1'))).toEqual(published('word', 'eu-1'))
  // Unless the author has said otherwise, beside the document.
  const told = JSON.stringify(publishedDocument(published('violet harbour', 'eu-1'), ['violet harbour']))
  expect(told).not.toContain('harbour')
})

test('the values that a document offers stay, whoever else has one of them', () => {
  const choice = 'next3DSTransaction2x'
  const text = `paths:
  /a:
    get:
      parameters:
        - name: passwordChangeIndicator
          in: query
          schema:
            enum:
              - notApplicable
              - ${choice}
          example: ${choice}
      responses:
        '200':
          description: '${choice}: means new'
components:
  securitySchemes:
    login:
      flows:
        password:
          tokenUrl: https://a.test/8f2e1c7d4b5a/token1x?p=B2C_1_sign1n
`
  expect(dumpSpecForPublishing(parseSpecCached(text), text, ['notFound2x'])).toBe(text)
})

test('what is internal stays at home, unless something public needs it', () => {
  const text = `
    paths:
      /pets:
        get:
          parameters: [{name: debug, in: query, x-internal: true}, {name: page, in: query}, {$ref: '#/components/parameters/Trace'}]
          responses: {200: {content: {application/json: {schema: {$ref: '#/components/schemas/Pet'}}}}}
        delete: {x-internal: true, summary: Wipe, requestBody: {$ref: '#/components/schemas/Wipe'}}
      /admin: {x-internal: true, get: {summary: Secret}}
      /wipe-all: {parameters: [], delete: {x-internal: true}}
      /tools: {$ref: '#/components/pathItems/Tools'}
    webhooks: {audit: {post: {x-korrindal-ignore: true}}, later: {}}
    components:
      pathItems: {Tools: {x-internal: true, get: {}}}
      parameters: {Trace: {name: trace, in: query, x-internal: true}}
      schemas:
        Wipe: {x-internal: true, properties: {all: {$ref: '#/components/schemas/Wipe'}}}
        Pet: {x-internal: true, properties: {owner: {$ref: '#/components/schemas/Owner'}, cost: {x-internal: true}}}
        Owner: {x-internal: true}
  `
  expect(publishedDocument(parseSpecCached(text))).toEqual({
    paths: {
      '/pets': {
        get: {
          parameters: [{ name: 'page', in: 'query' }],
          responses: {
            200: { content: { 'application/json': { schema: { $ref: '#/components/schemas/Pet' } } } },
          },
        },
      },
    },
    webhooks: { later: {} },
    components: {
      pathItems: {},
      parameters: {},
      schemas: {
        Pet: { 'x-internal': true, properties: { owner: { $ref: '#/components/schemas/Owner' } } },
        Owner: { 'x-internal': true },
      },
    },
  })
})
