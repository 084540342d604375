import { expect, test } from 'vitest'
import type { ScenarioDefinition } from '../plan/scenario-plan'
import { maskAddress, maskReport, maskSensitiveVariables, redactSensitiveHeaders } from './mask-secrets'
import { createRunState, openRunState, reduceRunState } from './run-state'
import type { ReportStep, ScenarioEvent } from './scenario-report'

test.each([
  ['Authorization', 'Bearer abc', 'Bearer ••••••'],
  ['authorization', ' basic abc', 'basic ••••••'],
  ['Authorization', 'Bearerabc', '••••••'],
  [' X-Api-Key ', 'abc', '••••••'],
  ['Set-Cookie', ['a=1', 'b=2'], '••••••'],
  ['Ocp-Apim-Subscription-Key', 'abc', '••••••'],
  ['Accept', ['a', 'b'], 'a,b'],
  ['X-Request-Id', 'Bearer abc', 'Bearer abc'],
])('%s: %s is shown as %s', (name, value, shown) => {
  expect(redactSensitiveHeaders(name, value)).toBe(shown)
})

test.each([
  ['WSS://me:s3cr3t@a.example/x?page=2', 'WSS://••••••@a.example/x?page=2'],
  ['grpc://s3cr3t@a.example:50051', 'grpc://••••••@a.example:50051'],
  ['https://a.example/@me?mail=me@b.example', 'https://a.example/@me?mail=me@b.example'],
  ['/x?page=2&api%5Fkey=s3cr3t&%zz=1', '/x?page=2&api%5Fkey=••••••&%zz=1'],
])('the address %s is shown as %s', (url, shown) => {
  expect(maskAddress(url)).toBe(shown)
})

test('a report keeps no credential', () => {
  const masked = { oauthClient: '', author: '', 'API-KEY': '', api_key: '', userPwd: '', credential: '' }
  expect(new Set(Object.values(maskSensitiveVariables(masked)))).toEqual(new Set(['••••••']))

  const secret = 's3cr3t'
  const variables = { userId: '7', token: secret }
  const headers = { 'Set-Cookie': secret }
  const body = {
    refresh_token: secret,
    next_page_token: 'page-2',
    users: [{ password: secret, name: 'ana', card: { cvc: '731' } }],
  }
  const evidence = { kind: 'header', path: 'Set-Cookie', expected: 'x', actual: secret }
  const report = maskReport({
    name: 'A',
    status: 'failed',
    summary: { total: 1, passed: 0, failed: 1, errors: 0, skipped: 0, passRate: 0, durationMs: 1 },
    variables,
    steps: [
      {
        index: 0,
        ref: 'GET /a',
        name: 'A',
        status: 'failed',
        request: {
          url: `http://me:${secret}@a.example/?api_key=${secret}&page=2`,
          target: `/?key=${secret}`,
          headers,
        },
        response: { status: 200, headers, body, text: JSON.stringify(body) },
        assertions: [{ name: 'cookie', passed: false, evidence }],
        extracted: variables,
        variablesAfter: variables,
      },
    ],
  })
  expect(JSON.stringify(report)).not.toContain(secret)
  expect(report.variables.userId).toBe('7')
  expect(report.steps[0]!.response!.body).toMatchObject({
    next_page_token: 'page-2',
    users: [{ name: 'ana', card: { cvc: '••••••' } }],
  })
  expect(report.steps[0]!.request!.url).toBe('http://••••••@a.example/?api_key=••••••&page=2')
})

test('what a cookie holds is a secret wherever it comes again, whatever the cookie is called', () => {
  const secret = '9f8e7d6c5b4a39'
  const step = { index: 0, ref: 'GET /a', name: 'A', status: 'failed' } as const
  const report = maskReport({
    name: 'A',
    status: 'failed',
    summary: { total: 1, passed: 0, failed: 1, errors: 0, skipped: 0, passRate: 0, durationMs: 1 },
    variables: { flavour: secret, kind: 'oat' },
    steps: [
      {
        ...step,
        response: { status: 200, headers: { 'Set-Cookie': [`flavour=${secret}; Path=/`, 'kind=oat'] } },
      },
      {
        ...step,
        request: {
          url: `https://a.example/jar/${secret}`,
          headers: { Cookie: `flavour=${secret}; kind=oat` },
        },
        error: `Expected "oat", got "${secret}"`,
      },
    ],
  })
  expect(JSON.stringify(report)).not.toContain(secret)
  expect(report.variables.kind).toBe('oat')
})

test('what is known to be secret stands in no body either, and nothing else is touched', () => {
  const token = 'eyJhbGciOi.1"2'
  const body = {
    user: { password: 'hunter22', pin: '4821' },
    pins: [12, 'room 12'],
    author: 'ana',
    role: 'admin',
    note: `"${token}"`,
  }
  const report = maskReport(
    {
      name: 'A',
      status: 'passed',
      summary: { total: 1, passed: 1, failed: 0, errors: 0, skipped: 0, passRate: 100, durationMs: 1 },
      variables: { accessToken: token, author: 'ana', pageToken: 'page-2' },
      steps: [
        {
          index: 0,
          ref: 'POST /login',
          name: '',
          status: 'passed',
          request: { body },
          response: { status: 200, text: JSON.stringify({ token, next: 'page-2' }) },
        },
      ],
    },
    ['hunter22', '4821', 'admin', ''],
  )
  const [{ request, response }] = report.steps as [(typeof report.steps)[0]]
  expect(request!.body).toEqual({
    user: { password: '••••••', pin: '••••••' },
    pins: [12, 'room 12'],
    author: 'ana',
    role: 'admin',
    note: '"••••••"',
  })
  expect(response!.text).toBe('{"token":"••••••","next":"page-2"}')
})

test('a token that an answer gives stands nowhere in the report, however it is written there', () => {
  const token = 'SEC14aaaa'
  const report = maskReport({
    name: 'A',
    status: 'failed',
    summary: { total: 1, passed: 0, failed: 1, errors: 0, skipped: 0, passRate: 0, durationMs: 1 },
    variables: { staff: token },
    steps: [
      {
        index: 0,
        ref: 'POST /login',
        name: 'Log in',
        status: 'failed',
        error: `got "${token}"`,
        request: { url: 'https://a.example/login?page=2' },
        response: {
          status: 302,
          headers: {
            Location: `https://a.example/home?state=${token}`,
            Link: `<https://a.example/next/${token}>; rel="next"`,
            'X-Session-Id': '9f8e7d6c5b4a',
            'X-CSRF-Token': 'q7Rt9vBx2LmZ',
            'X-Basic': btoa(`ana:${token}`),
            'Content-Type': 'text/plain',
          },
          body: { accessToken: token, user: 'ana', port: 8080, isAdmin: true },
        },
        assertions: [{ name: 'token', passed: false, error: `Expected "x", got "${token}"` }],
      },
      {
        index: 1,
        ref: 'GET /me',
        name: '',
        status: 'passed',
        response: { status: 200, text: `session q7Rt9vBx2LmZ of ana: ${token}` },
      },
    ],
  })
  const text = JSON.stringify(report)
  for (const secret of [token, '9f8e7d6c5b4a', 'q7Rt9vBx2LmZ', btoa(token).slice(0, 8)]) {
    expect(text).not.toContain(secret)
  }
  expect(report.steps[0]!.response!.body).toEqual({
    accessToken: '••••••',
    user: 'ana',
    port: 8080,
    isAdmin: true,
  })
  expect(report.steps[0]!.response!.headers).toMatchObject({ 'Content-Type': 'text/plain' })
})

test('what was said while a run went on is hidden, too, once it is known to be secret', () => {
  const error = 'Expected "other", got "tok_9f8e7d6c"'
  const plan = { name: 'Orders', steps: [{ ref: 'POST /login' }] } as ScenarioDefinition
  const step = { index: 0, ref: 'POST /login', status: 'failed', error } as ReportStep
  const state = reduceRunState(createRunState('1', plan), {
    type: 'event',
    event: { type: 'step:finish', step } as ScenarioEvent,
  })
  const open = openRunState(state, ['tok_9f8e7d6c'])
  expect(JSON.stringify(state)).toContain('tok_9f8e')
  expect(JSON.stringify(open)).not.toContain('tok_9f8e')
  expect(open.steps[0]!.error).toBe('Expected "other", got "••••••"')
})
