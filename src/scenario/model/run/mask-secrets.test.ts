import { expect, test } from 'vitest'
import { maskReport, maskSensitiveVariables, redactSensitiveHeaders } from './mask-secrets'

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

test('a report keeps no credential outside its bodies', () => {
  const masked = { oauthClient: '', author: '', 'API-KEY': '', api_key: '', userPwd: '', credential: '' }
  expect(new Set(Object.values(maskSensitiveVariables(masked)))).toEqual(new Set(['••••••']))

  const secret = 's3cr3t'
  const variables = { userId: '7', token: secret }
  const headers = { 'Set-Cookie': secret }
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
        response: { status: 200, headers, body: { open: true } },
        assertions: [{ name: 'cookie', passed: false, evidence }],
        extracted: variables,
        variablesAfter: variables,
      },
    ],
  })
  expect(JSON.stringify(report)).not.toContain(secret)
  expect(report.variables.userId).toBe('7')
  expect(report.steps[0]!.request!.url).toBe('http://••••••@a.example/?api_key=••••••&page=2')
})
