// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import { secretsOfPage } from '../../platform/secrets-of-page'
import type { ScenarioRunState } from '../model/run/run-state'
import type { ScenarioEvent } from '../model/run/scenario-report'
import { runOnHost } from './run-on-host'

// Runs after a failed test as well, so fake timers and the stubbed scenarioApi don't reach the
// next one.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** A host on which a run lasts until the test ends it. */
function connectHost() {
  let tell = (_: { jobId: string; event: ScenarioEvent }) => {}
  let end = (_: object) => {}
  const api = {
    onEvent: vi.fn((listener: typeof tell) => {
      // Unsubscribing puts the empty function back, so an event told after the run reaches nobody.
      tell = listener
      return () => {
        tell = () => {}
      }
    }),
    run: vi.fn((_: { jobId: string }) => new Promise((done) => (end = done))),
    signIn: vi.fn(async (_: { signIns: unknown[] }) => ({ success: true })),
    cancel: vi.fn(async (_: string) => ({ success: true })),
  }
  vi.stubGlobal('scenarioApi', api)
  return {
    api,
    // The default job id is read when an event is told, from the latest call of run. Telling
    // without an id therefore needs a run that has begun.
    tell: (event: ScenarioEvent, jobId = api.run.mock.lastCall![0].jobId) => tell({ jobId, event }),
    end: (answer: object) => end(answer),
  }
}

test('while a run lasts it is signed in and followed, and can be stopped; afterwards it leaves nothing behind', async () => {
  // The renewal every 10 seconds and the 60 ms pause between progress reports are moved by hand
  // from here on.
  vi.useFakeTimers()
  const { api, tell, end } = connectHost()
  const stop = new AbortController()
  const seen: ScenarioRunState[] = []
  let token = 0
  const signIn = vi.fn(async () => {
    // Numbered tokens tell the sign-ins apart: token-1 belongs to the start, token-2 to the first
    // renewal.
    const accessToken = `token-${++token}`
    // A renewal is sent to the host just where some sign-in has an expiresAt, so without this
    // api.signIn would not be called.
    const oauth2Token = { accessToken, expiresAt: Date.now() + 60_000 }
    return { signIns: [null, { type: 'oauth2', oauth2Token } as never], secrets: [accessToken] }
  })
  const running = runOnHost({
    plan: { name: 'Checkout', variables: {}, steps: [{ ref: 'GET /pets' }] } as never,
    document: { paths: { '/pets': { get: {} } } } as never,
    documentId: 'shop',
    signIn,
    secrets: ['typed-secret'],
    signal: stop.signal,
    onProgress: (state) => void seen.push(state),
  })
  await vi.waitFor(() => expect(api.run).toHaveBeenCalled())
  // Long enough for one tick of the renewal interval, too short for a second.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(api.signIn.mock.lastCall![0].signIns).toMatchObject([
    null,
    { oauth2Token: { accessToken: 'token-2' } },
  ])
  const step = { index: 0, ref: 'GET /pets', name: 'List', status: 'passed' as const }
  // This event bears a foreign job id, so the listener returns before it changes the state.
  tell({ type: 'step:finish', step: { ...step, status: 'failed' } }, 'another run')
  tell({ type: 'step:finish', step })
  // Events are gathered for 60 ms before onProgress hears of them; 100 ms let that timer fire.
  await vi.advanceTimersByTimeAsync(100)
  expect(seen.at(-1)!.steps).toMatchObject([{ status: 'passed' }])

  stop.abort()
  expect(api.cancel.mock.calls).toEqual([[api.run.mock.lastCall![0].jobId]])
  // A failed answer ends in the catch branch: no report, phase 'error', and the error text masked
  // with the secrets remembered for the page.
  end({ success: false, error: 'typed-secret is wrong' })
  expect(await running).toBeUndefined()
  expect(seen.at(-1)).toMatchObject({ phase: 'error', error: expect.not.stringContaining('typed-secret') })
  const { length } = seen
  await vi.advanceTimersByTimeAsync(60_000)
  // A minute would hold six more renewals. The count stays at two sign-ins, one at the start and
  // one renewed, and no progress is told after the end.
  expect([signIn.mock.calls.length, seen.length]).toEqual([2, length])
})

test('a token that a step has got is a secret from then on: in its report, and in whatever leaves later', async () => {
  const { end, api } = connectHost()
  const running = runOnHost({
    plan: { name: 'Checkout', steps: [{ ref: 'POST /login' }] } as never,
    document: { paths: { '/login': { post: {} } } } as never,
    documentId: 'shop',
    // No secret is known beforehand, so the token can be found nowhere but in the report.
    signIn: async () => ({ signIns: [], secrets: [] }),
    secrets: [],
    signal: new AbortController().signal,
    onProgress: () => {},
  })
  await vi.waitFor(() => expect(api.run).toHaveBeenCalled())
  const token = 'q61xK9zzPq7LmT2vB8'
  const response = { status: 200, headers: {}, text: '', body: { access_token: token } }
  const next = { status: 200, headers: {}, text: `Welcome, ${token}`, body: `Welcome, ${token}` }
  // The first step holds the token under access_token, the second just in running text. Masking
  // the second works only if the secrets of the whole report are collected before any of it is
  // masked.
  const steps = [response, next].map((response, index) => {
    return { index, ref: 'POST /login', name: 'Sign in', status: 'passed', response }
  })
  end({ success: true, report: { name: 'Checkout', status: 'passed', summary: {}, variables: {}, steps } })
  const report = await running
  expect(report?.steps[1]?.response?.body).toBe('Welcome, ••••••')
  expect(JSON.stringify(report)).not.toContain(token)
  // The token stays among the page's secrets after the run, which is what masks it in later texts.
  expect([...(await secretsOfPage())]).toContain(token)
})

test('a run that is stopped while it signs in is stopped on the host, too', async () => {
  const { api, end } = connectHost()
  const stop = new AbortController()
  let signedIn = (_: { signIns: []; secrets: [] }) => {}
  const running = runOnHost({
    plan: { name: 'Checkout', steps: [] } as never,
    document: { paths: {} } as never,
    documentId: 'shop',
    // Signing in hangs until the test calls signedIn, which leaves room to stop the run before the
    // host has heard of it.
    signIn: () => new Promise((done) => (signedIn = done)),
    secrets: [],
    signal: stop.signal,
    onProgress: () => {},
  })
  // The abort listener cancels at once, before api.run has been called; that is the first of the
  // two cancels.
  stop.abort()
  signedIn({ signIns: [], secrets: [] })
  await vi.waitFor(() => expect(api.run).toHaveBeenCalled())
  await vi.waitFor(() => expect(api.cancel).toHaveBeenCalledTimes(2))
  // invocationCallOrder counts across all mocks, so the numbers of run and cancel can be compared.
  // The last cancel must come after run, or the host would go on with a job it learned of too
  // late.
  const [called, cancelled] = [api.run, api.cancel].map(({ mock }) => mock.invocationCallOrder.at(-1)!)
  expect(cancelled).toBeGreaterThan(called!)
  end({ success: false, error: '' })
  await running
})
