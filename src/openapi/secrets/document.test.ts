import { expect, test } from 'vitest'
import { atOnce } from '../../base/steps'
import { publicPart } from './document'
import { secretsOfDocument, withoutKnown } from './secrets-of-document'
import { publicSpecText } from './spec-text'
import { withoutSecrets } from './without-secrets'

const key = 'q7Rt9vBx2LmZ4k'
/** Nothing but their places tells what these are. */
const secrets = [key, `${key}/8Yk%2f+${'Wn3Pd5JsQ'.repeat(150)}`]

const asked = (example: object) => ({ parameters: [{ name: 'X-Api-Key', in: 'header', ...example }] })
const body = (example: unknown) => ({
  requestBody: { content: { 'application/json': { example } } },
})

/** An operation, by what in it holds a secret. */
const holders: [string, (secret: string) => object][] = [
  ['the example of a header', (secret) => asked({ example: secret })],
  ['a named example of it', (secret) => asked({ examples: { mine: { summary: 'Mine', value: secret } } })],
  ['the default of its schema', (secret) => asked({ schema: { type: 'string', default: secret } })],
  ['a cookie of any name', (secret) => ({ parameters: [{ name: 'seen', in: 'cookie', example: secret }] })],
  [
    'what signs a query',
    (secret) => ({ parameters: [{ name: 'sig', in: 'query', schema: { examples: [secret] } }] }),
  ],
  ['a member of a body', (secret) => body({ user: { name: 'ana', password: secret } })],
  ['a row with a name', (secret) => body([{ name: 'token', value: secret }])],
  ['a row with a key', (secret) => body({ rows: [{ key: 'api_key', value: secret }] })],
  ['JSON within a text', (secret) => body(JSON.stringify({ page: 1, token: secret }))],
  ['an address within a text', (secret) => body(`see https://a.test/?token=${encodeURIComponent(secret)}`)],
  [
    "a protocol's message",
    (secret) => ({ 'x-websocket': { messages: [{ name: 'Log in', payload: { password: secret } }] } }),
  ],
  ['an option of a program', (secret) => ({ 'x-mcp': { args: ['--page', '1', '--token', secret] } })],
  ['an extension of somebody else', (secret) => ({ 'x-gateway': { auth: { clientSecret: secret } } })],
]

test.each(holders)('%s leaves no document as a secret, and none of what is made of it', (_, operation) => {
  for (const secret of secrets) {
    const document = { openapi: '3.1.0', paths: { '/a': { post: operation(secret) } } }
    const written = JSON.stringify(publicPart(document))
    expect(written).toContain('[redacted]')
    expect(written).not.toContain(secret.slice(0, 12))
    const known = atOnce(secretsOfDocument(document))
    const row = `INSERT INTO a VALUES (1, '${secret}'); -- ?${new URLSearchParams({ q: secret })}`
    expect(withoutSecrets(row, known)).not.toContain(secret.slice(0, 12))
    const copy = withoutKnown({ rows: [{ note: `it was ${secret}`, count: 1, none: null }] }, known)
    expect(copy).toEqual({ rows: [{ note: 'it was [redacted]', count: 1, none: null }] })
  }
})

test('a password that somebody could remember leaves none of the places for values', () => {
  const named = (example: object) => ({
    requestBody: { content: { 'application/json': { examples: { a: example } } } },
  })
  const places: ((password: string) => object)[] = [
    (password) => body({ password }),
    (password) => named({ value: { password } }),
    (password) => named({ dataValue: { password } }),
    (password) => named({ serializedValue: JSON.stringify({ password }, null, 2) }),
    (password) => ({ responses: { 200: { links: { next: { parameters: { password } } } } } }),
    (example) => ({ parameters: [{ name: 'geheim', schema: { format: 'password', example } }] }),
  ]
  const left = places.map((place) => publicPart(place('Sommer2024!')))
  expect(left).toEqual(places.map((place) => place('[redacted]')))
})

test.each([
  (secret: string) => `Authorization: Bearer ${secret}`,
  (secret: string) => `password=${secret}&page=1`,
  (secret: string) => `{"name": "token", "value": "${secret}"}`,
  (secret: string) => `curl -u ana:${secret} https://a.test`,
  (secret: string) => `GET https://ana:${encodeURIComponent(secret).toLowerCase()}@a.test`,
])('however long a secret is, none of it is left in a text: %s', (text) => {
  for (const secret of secrets) {
    const open = withoutSecrets(text(secret))
    expect(open).toContain('[redacted]')
    expect(open.length).toBeLessThan(text('').length + 20)
  }
})

test.each([
  'The password is sha256-hashed.',
  'Send the token: base64url-encoded, as rfc7519 asks.',
  { sessionToken: 'session_12345', secretSanta: 'santa-2024-anna', authorizationCode: 'APPROVED-00' },
])('the words of a document about what is secret stay: %j', (example) => {
  const document = { description: typeof example === 'string' ? example : 'Text', ...body(example) }
  expect(publicPart(document)).toEqual(document)
})

test('what a server or its variables hold is known as a secret of the document', () => {
  const servers = [{ url: 'https://{api_key}.a.test', variables: { api_key: { default: key } } }]
  expect(atOnce(secretsOfDocument({ openapi: '3.1.0', servers }))).toEqual([key])
  const url = 'https://{appid}.a.test/{stage}'
  const named = { appid: { default: key }, stage: { default: 'live-2024-7' } }
  const open = publicPart({ servers: [{ url, variables: named }] })
  expect(open).toMatchObject({ servers: [{ variables: { stage: named.stage } }] })
  expect(JSON.stringify(open)).not.toContain(key)
})

test('none of many secrets is forgotten', () => {
  const paths = Object.fromEntries(
    Array.from({ length: 300 }, (_, index) => [`/${index}`, { post: asked({ example: `${key}${index}` }) }]),
  )
  expect(atOnce(secretsOfDocument({ openapi: '3.1.0', paths }))).toHaveLength(300)
})

test('a value is a secret under the name of one, wherever else the same stands', () => {
  const word = 'Rex 2024 & co'
  const shown = publicPart({ paths: { '/a': { post: body({ note: word, password: word }) } } })
  expect(JSON.stringify(shown)).toContain(`{"note":"${word}","password":"[redacted]"}`)
  const named = (name: string) => ({ name, in: 'query', example: word })
  expect(publicPart({ parameters: ['note', 'password'].map(named) })).toEqual({
    parameters: [named('note'), { ...named('password'), example: '[redacted]' }],
  })
})

test('what a document says of itself stays', () => {
  const document = {
    openapi: '3.1.0',
    paths: {
      '/a': {
        get: {
          parameters: [
            { name: 'sort_key', in: 'query', schema: { enum: ['name', 'token'] }, example: 'name' },
          ],
          responses: { default: { description: 'The token has expired.' } },
        },
        'x-websocket': { messages: { one: 'Hello' }, title: 'Live' },
        post: body({ token: 'YOUR_TOKEN', password: '<password>', pageToken: key, user_id: key }),
      },
    },
  }
  expect(publicPart(document)).toEqual(document)
})

test('what everybody may choose is no secret, though an address gives it as one', () => {
  const description = `As in https://a.test/?token=${key}`
  const schemaOf = (more: object) => ({
    components: { schemas: { User: { properties: { plan: { description, ...more } } } } },
  })
  expect(atOnce(secretsOfDocument(schemaOf({})))).toEqual([key])
  expect(atOnce(secretsOfDocument(schemaOf({ enum: [key, 'b'] })))).toEqual([])
})

test('the comments of a text lose their secrets, and stay', () => {
  const text = `openapi: 3.1.0\n# our token: ${key}\ninfo: {title: Shop}\n`
  expect(publicSpecText(text)).toBe(text.replace(key, '[redacted]'))
  // Also while nobody can read it.
  const broken = `${text}paths: [{\npassword: ${key}\n`
  expect(publicSpecText(broken)).toBe(broken.replaceAll(key, '[redacted]'))
})
