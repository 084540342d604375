// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import type { Services } from '../bridge/services'
import type { AuthConfig, OAuth2Token } from './model/auth/auth-config'
import { refreshExpiringOAuth2Token } from './refresh-token'

afterEach(() => {
  window.oauth2Api = undefined
})

const context = { variables: [], baseUrl: 'https://api.example/v1', t: (key: string) => key }
const soon = () => Date.now() + 5_000

/** Ends a sign-in whose refresh token it sees a second time. */
function strictProvider(lifeMs: number) {
  let turn = 0
  const asked: string[] = []
  const refresh = async ({ tokenUrl }: { tokenUrl?: string }, refreshToken: string): Promise<OAuth2Token> => {
    await new Promise((done) => setTimeout(done, 5))
    asked.push(`${tokenUrl} ${refreshToken}`)
    if (refreshToken !== `refresh ${turn}`)
      throw new Error(
        "Error invoking remote method 'oauth2:refresh': Error: Token request failed: invalid_grant",
      )
    turn++
    return { accessToken: `ann ${turn}`, refreshToken: `refresh ${turn}`, expiresAt: Date.now() + lifeMs }
  }
  window.oauth2Api = { refresh } as Services['oauth2Api']
  return asked
}

const signedIn = (accessToken: string, refreshToken: string): AuthConfig => ({
  type: 'oauth2',
  oauth2: { tokenUrl: 'token', grantType: 'password' },
  oauth2Token: { accessToken, refreshToken, expiresAt: soon() },
  parameters: { accessToken },
})

test('a token that ends is refreshed once for all who send with it, also later', async () => {
  const asked = strictProvider(60_000)
  const auth = signedIn('ann 0', 'refresh 0')
  const sent = await Promise.all([1, 2, 3].map(() => refreshExpiringOAuth2Token({ ...auth }, context)))
  sent.push(await refreshExpiringOAuth2Token(auth, context))
  expect(sent.map(({ parameters }) => parameters?.accessToken)).toEqual(Array(4).fill('ann 1'))
  expect(asked).toEqual(['https://api.example/v1/token refresh 0'])
})

test('who comes late with an old token follows all that took its place', async () => {
  const asked = strictProvider(-1)
  const saved = ['old ann 0', 'tom'].map((accessToken) => ({
    id: accessToken,
    name: '',
    accessToken,
    config: {},
  }))
  const auth = { ...signedIn('old ann 0', 'refresh 0'), oauth2Tokens: saved }
  const next = await refreshExpiringOAuth2Token(auth, context)
  expect(
    next.oauth2Tokens?.map(({ accessToken }) => accessToken),
    'where it is kept',
  ).toEqual(['ann 1', 'tom'])
  await refreshExpiringOAuth2Token(next, context)
  const late = await refreshExpiringOAuth2Token(auth, context)
  expect(late.parameters?.accessToken).toBe('ann 3')
  expect(asked).toHaveLength(3)
})

test('a token that never lives long serves more than one request', async () => {
  const asked = strictProvider(20_000)
  let auth = signedIn('brief ann 0', 'refresh 0')
  for (const _ of [1, 2, 3]) auth = await refreshExpiringOAuth2Token(auth, context)
  expect(auth.parameters?.accessToken).toBe('ann 1')
  expect(asked).toHaveLength(1)
})

test('a pasted token is sent as it is, however soon the one before would end', async () => {
  const asked = strictProvider(60_000)
  const pasted = { ...signedIn('ann', 'refresh 0'), parameters: { accessToken: 'tom' } }
  expect(await refreshExpiringOAuth2Token(pasted, context)).toBe(pasted)
  expect(asked).toEqual([])
})

test('a token that could not be renewed once, without a network, is renewed with the next request', async () => {
  strictProvider(60_000)
  const { refresh } = window.oauth2Api!
  window.oauth2Api!.refresh = async () => {
    throw new Error('getaddrinfo ENOTFOUND api.example')
  }
  const auth = signedIn('offline ann', 'refresh 0')
  await expect(refreshExpiringOAuth2Token(auth, context)).rejects.toThrow('ENOTFOUND')
  window.oauth2Api!.refresh = refresh
  expect((await refreshExpiringOAuth2Token(auth, context)).parameters?.accessToken).toBe('ann 1')
})

test('a machine gets a new token by itself, and who can not is told', async () => {
  const authorize = vi.fn(async () => ({ accessToken: 'new' }))
  window.oauth2Api = { authorize } as Partial<Services['oauth2Api']> as Services['oauth2Api']
  const ending = (grantType: 'client_credentials' | 'password'): AuthConfig => ({
    type: 'oauth2',
    oauth2: { tokenUrl: 'token', grantType },
    oauth2Token: { accessToken: `of ${grantType}`, expiresAt: soon() },
  })
  const fresh = await refreshExpiringOAuth2Token(ending('client_credentials'), context)
  expect(fresh.parameters?.accessToken).toBe('new')
  await expect(refreshExpiringOAuth2Token(ending('password'), context)).rejects.toThrow('expiredNoRefresh')
  expect(authorize).toHaveBeenCalledOnce()
})

test('a server that hands out the same token again is asked again', async () => {
  const oauth2Token = { accessToken: 'the same', refreshToken: 'r', expiresAt: Date.now() - 1 }
  const refresh = vi.fn(async () => oauth2Token)
  window.oauth2Api = { refresh } as Partial<Services['oauth2Api']> as Services['oauth2Api']
  const auth = { ...signedIn('the same', 'r'), oauth2Token }
  for (const _ of [1, 2]) await refreshExpiringOAuth2Token(auth, context)
  expect(refresh).toHaveBeenCalledTimes(2)
})

test('a refused refresh says what to do', async () => {
  strictProvider(60_000)
  await expect(refreshExpiringOAuth2Token(signedIn('eve', 'stolen'), context)).rejects.toMatchObject({
    code: 'sign_in',
    message: 'auth.oauth2.grantRejected',
  })
})
