import { expect, test } from 'vitest'
import { mayNameSecret } from '../../../base/secret-name'
import { i18n } from '../../../locales/i18n'
import type { OpenApiDocument, Operation } from '../../../openapi/document'
import { PROTOCOLS } from '../../../openapi/operation-protocol'
import { applyBrowserAuth } from './apply-browser-auth'
import type { AuthConfig } from './auth-config'
import { authTarget, emptyAuthField, readAuthField, setAuthTarget, writeAuthField } from './auth-fields'
import {
  authDescriptionKey,
  authFieldLabelKey,
  authGroupKey,
  authLabelKey,
  authTargetKey,
} from './auth-text-keys'
import {
  AuthCapabilityTable,
  authKindsForProtocol,
  capabilityFor,
  defaultAuthFor,
  isDesktopAuthKind,
} from './capability-table'
import { documentedAuth, lacksAnyCredential, sentAuth } from './documented-auth'
import { secretsOfAuth } from './secrets-of-auth'
import { authToKeep, sanitizeStoredAuth } from './stored-auth'

const capabilityOf = (type: string) => AuthCapabilityTable.find((capability) => capability.type === type)!

test('each protocol offers its kinds', () => {
  const offered = PROTOCOLS.map((protocol) => [
    protocol,
    authKindsForProtocol(protocol)
      .map(({ type }) => type)
      .join(' '),
  ])
  const everywhere = 'none bearer basic apikey'
  const all = `${everywhere} digest oauth1 oauth2 jwt hawk aws4 ntlm asap edgegrid`
  const withOAuth2 = `${everywhere} oauth2`
  expect(Object.fromEntries(offered)).toEqual({
    http: all,
    sse: all,
    a2a: all,
    graphql: everywhere,
    websocket: withOAuth2,
    grpc: withOAuth2,
    mcp: withOAuth2,
  })
  expect(capabilityFor('digest', 'websocket').type).toBe('none')
  expect(isDesktopAuthKind('unheard-of')).toBe(true)
})

test('everything that the table names has an English text', () => {
  const keys = AuthCapabilityTable.flatMap(({ type, groups, target }) => [
    authLabelKey(type),
    authDescriptionKey(type),
    ...(target.mode === 'field' ? target.options.map(authTargetKey) : []),
    ...groups.flatMap(({ id, fields }) => [
      authGroupKey(id),
      ...fields.flatMap(({ key, placeholderKey, options = [] }) => [
        authFieldLabelKey(type, key),
        ...[placeholderKey, ...options.map(({ labelKey }) => labelKey)].filter((name) => name !== undefined),
      ]),
    ]),
  ])
  expect(keys.filter((key) => !i18n.exists(key))).toEqual([])
})

test('fields live at the top of the record, or in its parameters', () => {
  const digest = writeAuthField(defaultAuthFor('digest'), capabilityOf('digest'), 'username', 'me')
  expect(digest).toEqual({ type: 'digest', parameters: { username: 'me' } })
  expect(readAuthField(digest, capabilityOf('digest'), 'username')).toBe('me')
  const basic = writeAuthField({ type: 'basic' }, capabilityOf('basic'), 'username', 'me')
  expect(basic).toEqual({ type: 'basic', username: 'me' })
  expect(defaultAuthFor('aws4').parameters).toEqual({ region: 'us-east-1', service: 'execute-api' })
})

test.each([
  [{ type: 'apikey' }, 'header'],
  [{ type: 'apikey', in: 'query' }, 'query'],
  [{ type: 'jwt', parameters: { addTokenTo: 'queryParams' } }, 'queryParam'],
  [{ type: 'oauth2', parameters: { addTokenTo: '' } }, 'header'],
  [{ type: 'bearer', in: 'query' }, 'header'],
] as [AuthConfig, string][])('%j puts its credential into the %s', (auth, target) => {
  const capability = capabilityOf(auth.type)
  expect(authTarget(capability, auth)).toBe(target)
  expect(authTarget(capability, setAuthTarget(auth, capability, target))).toBe(target)
})

test.each([
  [{ type: 'none' }, { authorization: 'old' }, {}],
  [{ type: 'bearer', token: 'abc' }, { Authorization: 'Bearer abc' }, {}],
  [{ type: 'basic', username: 'Zoë', password: '€' }, { Authorization: 'Basic Wm/Dqzrigqw=' }, {}],
  [{ type: 'basic' }, { Authorization: 'Basic Og==' }, {}],
  [{ type: 'apikey', key: 'X-Key', value: 'k' }, { authorization: 'old', 'X-Key': 'k' }, {}],
  [{ type: 'apikey', key: 'key', value: 'k', in: 'query' }, { authorization: 'old' }, { key: 'k' }],
] as [AuthConfig, object, object][])('the page applies %j', (auth, headers, query) => {
  const sent = [{ authorization: 'old' }, {}] as const
  applyBrowserAuth(auth, ...sent, i18n.t)
  expect(sent).toEqual([headers, query])
})

test('a key that travels as a cookie leaves the others where they are', () => {
  const headers = { Cookie: 'theme=dark' }
  applyBrowserAuth({ type: 'apikey', key: 'sid', value: 'k', in: 'cookie' }, headers, {}, i18n.t)
  expect(headers).toEqual({ Cookie: 'theme=dark; sid=k' })
})

test.each([
  [{ type: 'digest' }, 'desktop_required', 'Sending this authentication requires the desktop HTTP client.'],
  [{ type: 'apikey', key: '  ' }, 'invalid_request', 'Enter an API key name.'],
] as [AuthConfig, string, string][])('the page refuses %j', (auth, code, message) => {
  expect(() => applyBrowserAuth(auth, {}, {}, i18n.t)).toThrow(expect.objectContaining({ code, message }))
})

test('nobody signs with an empty secret: a server would only say that it knows no such caller', () => {
  // Of these the name alone may do, and tokens of OAuth 2.0 are fetched.
  const others = ['none', 'basic', 'digest', 'ntlm', 'oauth2']
  for (const capability of AuthCapabilityTable.filter(({ type }) => !others.includes(type))) {
    const fields = capability.groups.flatMap((group) => group.fields)
    const filledIn = (isFilled: (isSecret: boolean) => boolean) =>
      fields.reduce(
        (auth, { key, secret }) =>
          isFilled(secret === true) && !readAuthField(auth, capability, key)
            ? writeAuthField(auth, capability, key, 'x')
            : auth,
        defaultAuthFor(capability.type),
      )
    expect(
      emptyAuthField(
        filledIn(() => true),
        capability,
      ),
      capability.type,
    ).toBeUndefined()
    const missing = emptyAuthField(
      filledIn((isSecret) => !isSecret),
      capability,
    )
    expect(fields.find(({ key }) => key === missing)?.secret, `${capability.type} lacks ${missing}`).toBe(
      true,
    )
  }
})

test('only what is no secret may be written down', () => {
  const secret = 's3cret'
  const oauth2: AuthConfig = {
    type: 'oauth2',
    parameters: { accessToken: secret, headerPrefix: 'Bearer', addTokenTo: 'header' },
    oauth2: {
      clientId: 'me',
      clientSecret: secret,
      password: secret,
      tokenUrl: `https://me:${secret}@a.example/token?key=${secret}#${secret}`,
      authUrl: `javascript:${secret}`,
      extraParameters: [{ name: 'key', value: secret, stage: 'token', in: 'body' }],
    },
    oauth2Token: { accessToken: secret },
    oauth2Tokens: [{ id: '1', name: 'Old', accessToken: secret, config: {} }],
  }
  // Those that are not shown just now, and those of another key.
  const beside = { type: 'none', others: { basic: { type: 'basic', username: 'ann', password: secret } } }
  const kept = { type: 'basic', username: 'ann' }
  expect(sanitizeStoredAuth({ ...beside, keys: beside.others })).toEqual({
    type: 'none',
    others: { basic: kept },
    keys: { basic: kept },
  })
  expect(sanitizeStoredAuth(oauth2)).toEqual({
    type: 'oauth2',
    parameters: { headerPrefix: 'Bearer', addTokenTo: 'header' },
    oauth2: { clientId: 'me', tokenUrl: 'https://a.example/token' },
  })
  expect(sanitizeStoredAuth({ type: 'bearer', token: secret })).toEqual({ type: 'bearer' })
  expect(sanitizeStoredAuth('bearer')).toEqual({ type: 'none' })
  expect(sanitizeStoredAuth({ type: 'basic', password: `{{prefix}}${secret}` })).toEqual({ type: 'basic' })
  // Where a secret is kept tells nobody what it is.
  const withVariables: AuthConfig = {
    type: 'oauth2',
    token: '{{token}}',
    parameters: { accessToken: 'Bearer {{token}}' },
    oauth2: { clientSecret: '{{secret}}', tokenUrl: '{{login}}/token', authUrl: '{{login}}' },
  }
  expect(sanitizeStoredAuth(withVariables)).toEqual(withVariables)

  for (const { type, groups } of AuthCapabilityTable) {
    const secrets = groups.flatMap(({ fields }) => fields.filter((field) => field.secret))
    const parameters = Object.fromEntries(secrets.map(({ key }) => [key, secret]))
    expect(sanitizeStoredAuth({ ...parameters, type, parameters })).toEqual({ type })
  }
})

test('what is called a secret is hidden on the screen', () => {
  const fields = AuthCapabilityTable.flatMap(({ groups }) => groups.flatMap((group) => group.fields))
  const open = fields.filter(({ key, secret }) => mayNameSecret(key) && !secret).map(({ key }) => key)
  // Two are names of who signs in, and one is a switch.
  expect(open.sort()).toEqual(['accessKey', 'consumerKey', 'isSecretBase64Encoded'])
})

test('a variable that signs in is secret by that, whatever its name', () => {
  const auth = { type: 'basic', username: 'ann', password: '{{staff}}', others: { bearer: { token: 'abc' } } }
  expect(secretsOfAuth(auth)).toEqual(['{{staff}}', 'abc'])
})

test.each<[AuthConfig, string | undefined]>([
  [{ type: 'bearer', scheme: 'staff', token: 's3cret' }, 'token'],
  [{ type: 'apikey', scheme: 'key', key: 'X-Key', value: 's3cret' }, 'value'],
  [{ type: 'basic', username: 'ann', password: 's3cret' }, 'password'],
  // Some take the key for the name.
  [{ type: 'basic', scheme: 'key', username: 'ann', password: '' }, undefined],
  [{ type: 'digest', parameters: { username: 'ann', password: 's3cret' } }, 'password'],
  [{ type: 'bearer', scheme: 'staff', token: '{{token}}' }, undefined],
])('after a restart %j lacks its %s', (auth, wanted) => {
  const capability = capabilityOf(auth.type)
  // Written and read more than once.
  const kept = authToKeep(authToKeep(auth))
  const sent = sentAuth(kept)
  expect([sent.type, emptyAuthField(sent, capability)]).toEqual([auth.type, wanted])
  if (!wanted) return
  const again = writeAuthField(kept, capability, wanted, 'new')
  expect(emptyAuthField(again, capability)).toBeUndefined()
  // Whoever empties the field wants to go as nobody.
  expect(writeAuthField(again, capability, wanted, '').forgotten).toEqual([])
})

test('who has to show a key beside the sign-in lacks something until both are there', () => {
  const signedIn = (value?: string): AuthConfig => ({
    type: 'bearer',
    token: 'abc',
    keys: { app: { type: 'apikey', ...(value && { value }) } },
  })
  expect([undefined, 'k'].map((value) => lacksAnyCredential(signedIn(value)))).toEqual([true, false])
})

test('a document says how to sign in: by the first way that we can go, with all that it takes', () => {
  const flow = {
    authorizationUrl: 'https://a.test/in',
    tokenUrl: 'https://a.test/token',
    refreshUrl: 'https://a.test/again',
  }
  const document = {
    openapi: '3.1.0',
    paths: {},
    components: {
      securitySchemes: {
        signed: { type: 'http', scheme: 'hawk' },
        staff: { type: 'oauth2', flows: { authorizationCode: flow } },
      },
    },
  } as unknown as OpenApiDocument
  const operation: Operation = { security: [{ signed: [] }, { staff: ['read', 'write'] }] }
  expect(documentedAuth(document, operation)).toEqual({
    scheme: 'staff',
    auth: {
      type: 'oauth2',
      oauth2: {
        grantType: 'pkce',
        authUrl: flow.authorizationUrl,
        tokenUrl: flow.tokenUrl,
        refreshUrl: flow.refreshUrl,
        scope: 'read write',
      },
    },
  })
})

test('a sign-in that only the document asks for goes out with what was filled in', () => {
  const keys = { app: { type: 'apikey', key: 'X-App', value: 'k' } } as const
  expect(sentAuth({ type: 'bearer', scheme: 'staff', keys })).toEqual({ type: 'none', keys })
  const pasted: AuthConfig = { type: 'oauth2', scheme: 'staff', parameters: { accessToken: 'abc' } }
  expect(sentAuth(pasted)).toEqual(pasted)
})
