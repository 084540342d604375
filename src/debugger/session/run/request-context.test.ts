// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import type { RequestContext } from '../../../request/model/sending/request-context'
import { refreshExpiringOAuth2Token } from '../../../request/refresh-token'
import type { DebugSessionStore } from '../debug-session-store'
import { readyToSend } from './request-context'

vi.mock('../../../request/refresh-token', () => ({ refreshExpiringOAuth2Token: vi.fn() }))

const tokenOf = (accessToken: string): AuthConfig => ({ type: 'oauth2', oauth2Token: { accessToken } })

test('a token that is renewed before a request takes the place of the old one, and of nothing typed since', async () => {
  const old = tokenOf('old')
  const context = { auth: old, protocol: 'http', request: {}, variables: [] } as unknown as RequestContext
  const send = async (typeMeanwhile: (store: { auth: AuthConfig }) => void, isWanted = true) => {
    const state = {
      auth: old,
      setAuth(auth: AuthConfig) {
        state.auth = auth
      },
    }
    vi.mocked(refreshExpiringOAuth2Token).mockImplementation(async () => {
      typeMeanwhile(state)
      return tokenOf('new')
    })
    const store = { getState: () => state } as unknown as DebugSessionStore
    const ready = await readyToSend(context, store, () => isWanted)
    return [ready?.auth, state.auth]
  }
  expect(await send(() => {})).toEqual([tokenOf('new'), tokenOf('new')])
  const typed: AuthConfig = { type: 'bearer', token: 'mine' }
  const type = (state: { auth: AuthConfig }) => {
    state.auth = typed
  }
  expect(await send(type)).toEqual([tokenOf('new'), typed])
  expect(await send(() => {}, false), 'nobody waits for it any more').toEqual([undefined, old])
})
