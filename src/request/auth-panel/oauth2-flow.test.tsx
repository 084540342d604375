// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import type { Services } from '../../bridge/services'
import type { AuthConfig, OAuth2Config } from '../model/auth/auth-config'
import { oauth2Fields } from '../model/auth/oauth2-config'
import { useOAuth2TokenFlow } from './use-oauth2-token-flow'

// Takes the fake host away, so that no test runs against the one before it.
afterEach(() => {
  window.oauth2Api = undefined
})

/**
 * Complete enough to be sent as it stands; the cases below spoil one field at a time. Its token
 * URL holds a variable, so a request shows whether variables were filled in.
 */
const ready: OAuth2Config = {
  grantType: 'client_credentials',
  tokenUrl: '{{base}}/token',
  clientId: 'me',
  clientSecret: 'sesame',
}

/** The panel's state, with a host that answers as told. */
function open(oauth2: OAuth2Config, host: Partial<Services['oauth2Api']>, auth: Partial<AuthConfig> = {}) {
  // The test's own functions are spread last and so replace the idle cancel.
  window.oauth2Api = { cancel: async () => {}, ...host } as Services['oauth2Api']
  // The same name twice: the first test expects the later value to win.
  const variables = [
    { name: 'base', value: 'http://weak.test' },
    { name: 'base', value: 'http://strong.test' },
  ]
  // State and flow share one hook, so a record that the flow writes is rendered and handed back to
  // it, as in the real panel.
  return renderHook(() => {
    const [record, setRecord] = useState<AuthConfig>({ type: 'oauth2', oauth2, ...auth })
    return { record, flow: useOAuth2TokenFlow(record, variables, setRecord) }
  })
}

test('a token is asked for with variables filled in, used, and kept beside the last twenty', async () => {
  const authorize = vi.fn(async () => ({ accessToken: 'new', tokenType: 'DPoP' }))
  // Fills the list to its limit of twenty, with ids 0 to 19. One more must push out the oldest:
  // 'old 1' to 'old 19' remain, and 'new' makes twenty again.
  const saved = Array.from({ length: 20 }, (_, place) => ({
    id: String(place),
    name: `Token ${place}`,
    accessToken: `old ${place}`,
    config: ready,
  }))
  const { result } = open(ready, { authorize }, { oauth2Tokens: saved })
  await act(() => result.current.flow.acquire())
  expect(authorize).toHaveBeenCalledWith(expect.objectContaining({ tokenUrl: 'http://strong.test/token' }))
  const { parameters, oauth2, oauth2Tokens } = result.current.record
  // The token type in the answer becomes the header prefix.
  expect(parameters).toEqual({ accessToken: 'new', headerPrefix: 'DPoP' })
  // Only the request gets the filled-in address; the record must keep its variable, or later
  // changes to it would have no effect.
  expect(oauth2?.tokenUrl).toBe('{{base}}/token')
  expect(oauth2Tokens?.map(({ accessToken }) => accessToken)).toEqual([
    ...saved.slice(1).map(({ accessToken }) => accessToken),
    'new',
  ])
})

test('a saved token comes back with how it was asked for, and one that was taken away is sent no more', () => {
  // The scope differs per token, which shows whether selecting one also brings back its config.
  const saved = ['a', 'b'].map((id) => ({
    id,
    name: id,
    accessToken: `token-${id}`,
    config: { ...ready, scope: id },
  }))
  const { result } = open(ready, {}, { oauth2Tokens: saved })
  act(() => result.current.flow.selectSavedToken('a'))
  expect(result.current.record).toMatchObject({
    oauth2: { scope: 'a' },
    parameters: { accessToken: 'token-a' },
  })
  act(() => result.current.flow.removeToken())
  const { oauth2Token, parameters, oauth2Tokens } = result.current.record
  // Removing clears the token in use, empties the access token field to '' and drops only entry a
  // from the list; b stays.
  expect([oauth2Token, parameters?.accessToken, oauth2Tokens]).toEqual([undefined, '', [saved[1]]])
  expect(result.current.flow.token).toBeUndefined()
})

test('a refresh that brings no new refresh token keeps the old one; its token has the present name', async () => {
  // The answer leaves out refreshToken, so the old 'again' has to be carried over, or the next
  // refresh would have nothing to send.
  const refresh = vi.fn(async () => ({ accessToken: 'second' }))
  const oauth2Token = { accessToken: 'first', refreshToken: 'again' }
  const saved = { ...oauth2Token, id: '1', name: 'Old', config: ready }
  // Differs from the saved entry in name and scope, so the last check can tell the present config
  // from the one stored earlier.
  const config = { ...ready, tokenName: 'New', scope: 'all' }
  const { result } = open(config, { refresh }, { oauth2Token, oauth2Tokens: [saved] })
  // The argument true asks for a refresh instead of a new sign-in.
  await act(() => result.current.flow.acquire(true))
  expect(refresh).toHaveBeenCalledWith(expect.anything(), 'again')
  expect(result.current.record.oauth2Token).toMatchObject({ accessToken: 'second', refreshToken: 'again' })
  // The expected list has one entry: the refreshed token takes the place of the saved one and is
  // not added beside it.
  expect(result.current.record.oauth2Tokens).toMatchObject([{ name: 'New', accessToken: 'second', config }])
})

test('who signs in with a password needs no client, and the endpoint may be relative to the server', async () => {
  const authorize = vi.fn(async () => ({ accessToken: 'new' }))
  window.oauth2Api = { authorize } as Partial<Services['oauth2Api']> as Services['oauth2Api']
  // Has no clientId, which the client credentials grant is refused for in a case further down.
  const auth: AuthConfig = {
    type: 'oauth2',
    oauth2: { grantType: 'password', tokenUrl: 'token', username: 'ann', password: 'sesame' },
  }
  // Resolving 'token' against this base by the URL standard would replace the last segment, v1.
  // The expected address keeps it and ends in v1/token.
  const variables = [{ name: 'baseUrl', value: 'https://api.example/v1' }]
  const { result } = renderHook(() => useOAuth2TokenFlow(auth, variables, () => {}))
  await act(() => result.current.acquire())
  expect(result.current.error).toBe('')
  expect(authorize).toHaveBeenCalledWith(
    expect.objectContaining({ tokenUrl: 'https://api.example/v1/token', username: 'ann' }),
  )
})

/**
 * Wraps the message the way Electron does when a call to its main process fails. The expected
 * texts below lack that wrapper, so the flow has to strip it before it explains the error.
 */
const failing = (message: string) => ({
  authorize: async () => {
    throw new Error(`Error invoking remote method 'oauth2:authorize': Error: ${message}`)
  },
})
// The first three cases have an empty host message, so their texts must come from checking the
// config; a client ID of one space counts as missing. Of the rest, invalid_client is translated,
// slow_down is passed on in the server's words, and a cancelled sign-in shows no error.
test.each<[string, OAuth2Config, ReturnType<typeof failing>, string]>([
  [
    'a wrong address',
    { ...ready, tokenUrl: 'ftp://x' },
    failing(''),
    'Access token URL: enter a valid HTTP or HTTPS URL.',
  ],
  ['no client', { ...ready, clientId: ' ' }, failing(''), 'Enter Client ID.'],
  ['an unknown variable', { ...ready, clientId: '{{who}}' }, failing(''), 'Variable who is not defined.'],
  [
    'a refusal',
    ready,
    failing('Token request failed: invalid_client'),
    'Client authentication failed. Check the client ID, secret, and authentication method.',
  ],
  [
    'a server’s own words',
    ready,
    failing('Token request failed: slow_down'),
    'Token request failed: slow_down',
  ],
  ['a change of mind', ready, failing('Authorization cancelled.'), ''],
])('%s is explained', async (_, config, host, expected) => {
  const { result } = open(config, host)
  await act(() => result.current.flow.acquire())
  expect(result.current.flow.error).toBe(expected)
  // A failure must also end the busy state, or the panel would seem to wait forever.
  expect(result.current.flow.busy).toBe(false)
  expect(result.current.record.oauth2Token).toBeUndefined()
})

test('a flow ends with its panel, and its late token changes nothing', async () => {
  const cancel = vi.fn(async () => {})
  // Does nothing until authorize is called, whose promise then puts its own resolve here. That
  // lets the test decide when the host answers.
  let answer = (_: { accessToken: string }) => {}
  const authorize = vi.fn(() => new Promise<{ accessToken: string }>((resolve) => (answer = resolve)))
  const { result, unmount } = open(ready, { authorize, cancel })
  let flow: Promise<void>
  // The flow is started but not awaited inside act, as it cannot finish before the answer is
  // given.
  act(() => {
    flow = result.current.flow.acquire()
  })
  // The host is not necessarily called at once. Without this wait, answer could still be the empty
  // function, and the flow would never settle.
  await expect.poll(() => authorize).toHaveBeenCalled()
  unmount()
  expect(cancel).toHaveBeenCalledOnce()
  answer({ accessToken: 'late' })
  // Lets the flow run to its end after the late answer before the record is checked.
  await flow!
  expect(result.current.record.oauth2Token).toBeUndefined()
})

test('what is typed while the browser signs in is there when the token has come', async () => {
  let answer = (_: { accessToken: string }) => {}
  const authorize = vi.fn(() => new Promise<{ accessToken: string }>((resolve) => (answer = resolve)))
  const { result } = open(ready, { authorize })
  let flow: Promise<void>
  act(() => {
    flow = result.current.flow.acquire()
  })
  await expect.poll(() => authorize).toHaveBeenCalled()
  // Edits the config while the request is pending. The flow must add the token to the record as it
  // is when the answer comes; writing from the one it started with would lose this scope.
  act(() => result.current.flow.update({ scope: 'typed meanwhile' }))
  // The answer is given inside act so that the state changes it causes are applied before the
  // record is read.
  await act(async () => {
    answer({ accessToken: 'new' })
    await flow
  })
  const { oauth2, parameters } = result.current.record
  expect([oauth2?.scope, parameters?.accessToken]).toEqual(['typed meanwhile', 'new'])
})

// Fields are joined into one string, so their order counts as well as their presence. The implicit
// grant, for one, has an authorization URL but neither token URL nor client secret.
test.each<[OAuth2Config['grantType'], string]>([
  ['implicit', 'tokenName callbackUrl authUrl clientId scope'],
  ['client_credentials', 'tokenName tokenUrl refreshUrl clientId clientSecret scope'],
  ['password', 'tokenName tokenUrl refreshUrl clientId clientSecret username password scope'],
])('what the grant %s asks for', (grantType, fields) => {
  expect(oauth2Fields({ grantType }).join(' ')).toBe(fields)
})
