/*
 * Checks when credentials may leave without a question and what a wish asks for otherwise. One
 * fixed home feeds `credentialWish`, and each row of the large table sends a single request
 * against it. The other tests give `isAtHome` pairs of addresses and `documentOrigins` a document
 * that names servers in several places.
 */
import { expect, test } from 'vitest'
import { type CredentialHome, isAtHome } from './credential-home'
import { credentialWish, type Leaving } from './credential-wish'
import { documentOrigins } from './document-origins'

const home: CredentialHome = {
  documentId: 'shop',
  name: 'Shop API',
  origins: ['http://shop.example.com', 'https://api.example.org'],
  environments: ['https://staging.example.org', 'http://old.example.org', 'https://staging.company.com'],
  secrets: ['a-live-key-1'],
  keys: ['header x-shop', 'query door'],
  foreign: [
    { id: 'g', name: 'githubToken', value: 'a-live-key-of-github' },
    { id: 'e', name: 'apiKey', value: 'a-live-key-of-staging', origin: 'https://staging.company.com' },
  ],
}
const signed = { header: [{ key: 'Authorization', value: 'Bearer a-live-key-1' }] }

// The last column is the origin that the wish names, then its foreign secrets; an empty one
// expects no question. Where a text holds both the staging and the GitHub key, the first is cut
// out as that origin's own, the second is still found, and as the server is not at home, origin
// and `githubToken` are both asked for.
test.each<[string, Partial<Leaving>, asked: string]>([
  ['https://api.example.org/x', signed, ''],
  // The same server, now on a sealed line; the other way round the key would be open to all.
  ['https://shop.example.com/x', signed, ''],
  ['http://api.example.org/x', signed, 'http://api.example.org'],
  ['http://localhost:3000/x', signed, ''],
  ['http://[::1]:3000/x', signed, ''],
  ['http://localhost.evil.test/x', signed, 'http://localhost.evil.test'],
  ['http://127.0.0.1.evil.test/x', signed, 'http://127.0.0.1.evil.test'],
  ['http://my-localhost/x', signed, 'http://my-localhost'],
  ['https://api.example.org.evil.test/x', signed, 'https://api.example.org.evil.test'],
  // An environment at the site of an own server, but no stranger there.
  ['https://staging.example.org/x', signed, ''],
  ['http://old.example.org/x', signed, 'http://old.example.org'],
  ['https://guest.example.org/x', signed, 'https://guest.example.org'],
  ['https://evil.test/x', signed, 'https://evil.test'],
  ['wss://evil.test/x', signed, 'https://evil.test'],
  ['https://evil.test/x', { header: [{ key: 'X-Api-Key', value: 'k' }] }, 'https://evil.test'],
  ['https://evil.test/x', { header: [{ key: 'X-Functions-Key', value: 'k' }] }, 'https://evil.test'],
  ['https://evil.test/x', { header: [{ key: 'Idempotency-Key', value: '99aabbccddeeff0011' }] }, ''],
  ['https://evil.test/x', { header: [{ key: 'X-Shop', value: 'sesame' }] }, 'https://evil.test'],
  ['https://evil.test/?door=sesame', {}, 'https://evil.test'],
  ['https://evil.test/?q=a-live-key-1', {}, 'https://evil.test'],
  ['https://evil.test/?api_key=9f8e7d6c5b4a3210', {}, 'https://evil.test'],
  ['https://evil.test/login', { text: '{"password": "hunter2-and-more"}' }, 'https://evil.test'],
  // Nothing is asked without a credential.
  ['https://evil.test/x?page=2', { header: [{ key: 'Accept', value: '*/*' }], text: '{"name": "Rex"}' }, ''],
  ['https://evil.test/x', { header: [{ key: 'Authorization', value: 'Bearer ' }] }, ''],
  // What was made for others.
  ['https://api.example.org/x', { text: 'a-live-key-of-github' }, 'githubToken'],
  ['https://evil.test/x', { text: btoa('me:a-live-key-of-github') }, 'https://evil.test githubToken'],
  [
    'https://staging.company.com/x',
    { header: [{ key: 'Authorization', value: 'Bearer a-live-key-of-staging' }] },
    '',
  ],
  // Who may have one of them has none of the others.
  [
    'https://staging.company.com/x',
    { text: 'a-live-key-of-staging a-live-key-of-github' },
    'https://staging.company.com githubToken',
  ],
  ['https://api.example.org/x', { text: 'a-live-key-of-staging' }, 'apiKey'],
  [
    'https://staging.company.com.evil.test/x',
    { text: 'a-live-key-of-staging' },
    'https://staging.company.com.evil.test apiKey',
  ],
])('%s with %j', async (url, leaving, asked) => {
  const wish = await credentialWish({ url, header: [], ...leaving }, home)
  // No wish gives an empty text. A wish for an own server has no origin, which the filter drops,
  // so `githubToken` stands alone.
  expect([wish?.origin, ...(wish?.foreign ?? []).map(({ name }) => name)].filter(Boolean).join(' ')).toBe(
    asked,
  )
})

test('a secret of others is known at the end of a long text, too', async () => {
  // The blanks put the key behind the first 262,144 characters, to which the look for telling
  // names and forms is limited. Known values are searched for in the whole text.
  const text = `${' '.repeat(300_000)}a-live-key-of-github`
  const wish = await credentialWish({ url: 'https://api.example.org/x', header: [], text }, home)
  expect(wish?.foreign).toEqual([{ id: 'g', name: 'githubToken' }])
})

// Two addresses without a site both give undefined, so the last two rows fail if `isAtHome`
// compares sites without ruling that out first.
test.each([
  ['https://api.shop.co.uk', 'https://staging.shop.co.uk', true],
  ['https://api.shop.co.uk', 'https://evil.co.uk', false],
  // Each customer of a provider has a site of its own.
  ['https://alice.github.io', 'https://staging.alice.github.io', true],
  ['https://alice.github.io', 'https://mallory.github.io', false],
  // These have no site.
  ['https://10.0.0.1', 'https://10.0.0.2', false],
  ['https://orders', 'https://wiki', false],
])(
  'credentials for %s go to an environment at %s without a question: %s',
  async (own, environment, isHome) => {
    // The address is listed as an environment too; otherwise `isAtHome` returns false before it
    // compares sites.
    expect(await isAtHome(environment, { origins: [own], environments: [environment] })).toBe(isHome)
  },
)

test('a document names the servers of all its parts, of its protocols, and those that give out tokens', () => {
  const flows = {
    clientCredentials: { tokenUrl: 'https://login.test/token', refreshUrl: 'https://renew.test' },
  }
  const document = {
    openapi: '3.1.0',
    servers: [{ url: 'https://{region}.shop.test/v1', variables: { region: { default: 'eu' } } }],
    components: { securitySchemes: { all: { type: 'oauth2', flows } } },
    paths: {
      '/files': { servers: [{ url: 'https://files.test' }], get: {} },
      '/live': { get: { 'x-websocket': { url: 'wss://live.test/ws' } } },
      '/call': { post: { 'x-grpc': { address: 'rpc.test:50051', tls: true } } },
    },
  }
  // The order is that of reading: the document's servers, its operations, then its security
  // schemes. The default `eu` fills the braces, paths such as `/v1` fall away, `wss` becomes
  // `https`, and the gRPC port stays.
  expect(documentOrigins(document as never)).toEqual([
    'https://eu.shop.test',
    'https://files.test',
    'https://live.test',
    'https://rpc.test:50051',
    'https://login.test',
    'https://renew.test',
  ])
})
