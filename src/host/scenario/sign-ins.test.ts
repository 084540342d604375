/*
 * Runs a three-step scenario against a local server that replaces the sign-ins while it handles
 * the first request. The `authorization` headers it collects show which sign-in each step used.
 */
import { expect, test } from 'vitest'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { useEngine } from '../protocol/test/engine-for-tests'
import { serve } from '../protocol/test/servers'
import { openScenarios } from './test/open-scenarios'

const engine = useEngine()

test('a token that ends in the middle of a run is followed by the next one', async () => {
  const { window } = openScenarios(engine)
  const tokenOf = (accessToken: string): AuthConfig => ({ type: 'oauth2', parameters: { accessToken } })
  const heard: (string | undefined)[] = []
  const serverUrl = await serve(async ({ headers }, response) => {
    heard.push(headers.authorization)
    const signIns = [tokenOf('second'), tokenOf('second'), null]
    // The first response is held back until the swap is answered, so the second step cannot begin
    // with the old list.
    if (heard.length === 1) await window.ask('scenario:sign-in', { jobId: 'J', signIns })
    response.end('{}')
  })
  const answer = await window.ask('scenario:run', {
    jobId: 'J',
    spec: { openapi: '3.2.0', paths: { '/a': { get: {} } } },
    scenario: { name: 'Long', variables: {}, steps: [1, 2, 3].map(() => ({ ref: 'GET /a' })) },
    config: { timeout: 10_000, requester: {}, serverUrl },
    signIns: [tokenOf('first'), tokenOf('first'), null],
  })
  expect(answer).toMatchObject({ success: true, report: { status: 'passed' } })
  // Sign-ins go by step position: the third is null in both lists, so that request carries no
  // header.
  expect(heard).toEqual(['Bearer first', 'Bearer second', undefined])
})
