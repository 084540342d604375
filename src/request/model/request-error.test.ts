import { expect, test } from 'vitest'
import { processorTime } from '../../base/test/processor-time'
import { i18n } from '../../locales/i18n'
import { redactSecretKeys, redactSecrets } from './redact-secrets'
import { classifyRequestError, errorDisplayKind, requestError, settingHintForError } from './request-error'
import { explainConnectionError, troubleshootPrompt, troubleshootText } from './troubleshoot'

test.each([
  [requestError('redirect_limit', 'socket hang up'), 'redirect_limit'],
  [Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' }), 'network_error'],
  [new TypeError('Load went wrong'), 'network_error'],
  [new DOMException('Stopped', 'AbortError'), 'timeout'],
  [new Error('connect ETIMEDOUT 10.0.0.1:443'), 'timeout'],
  [new Error("ENOENT: no such file or directory, open '/tmp/a.png'"), 'invalid_request'],
  [new Error('getaddrinfo ENOENT'), 'unknown'],
  [new Error('Exceeded maxRedirects'), 'redirect_limit'],
  [new Error('The model is not configured'), 'model_missing'],
  [new Error('Request failed with status 401'), 'authentication'],
  [new Error('tunneling socket could not be established, statusCode=403'), 'network_error'],
  [new Error('Order 4010 is odd'), 'unknown'],
  [new Error('Response contract violation'), 'contract'],
  [new Error('The response is too large'), 'response_size'],
  [null, 'unknown'],
])('%s is of the kind %s', (error, kind) => {
  expect(classifyRequestError(error)).toBe(kind)
  expect(classifyRequestError({ message: 'anything' }, true)).toBe('timeout')
})

test.each([
  [{ code: 'desktop_required', message: 'timeout' }, 'desktop', undefined],
  [{ code: 'unknown', message: 'Enter a valid URL' }, 'config', undefined],
  [{ code: 'unknown', message: 'read ECONNRESET' }, 'network', undefined],
  [{ message: 'The operation timed out' }, 'timeout', 'timeoutMs'],
  [{ code: 'response_size', message: '' }, 'config', 'maxResponseSize'],
  [{ message: 'Too many redirects' }, 'config', 'maxRedirects'],
  [{ message: 'Proxy answered 407' }, 'unknown', 'proxy'],
  [{ message: 'self-signed certificate in chain' }, 'network', 'tls'],
])('%j is shown as %s and points to %s', (failure, kind, hint) => {
  expect(errorDisplayKind(failure)).toBe(kind)
  expect(settingHintForError(failure)).toBe(hint)
})

test.each([
  [
    'GET https://me:pa%20ss@api.example/pets?token=abc&limit=5#x',
    'GET https://[redacted]@api.example/pets?token=[redacted]&limit=5#x',
  ],
  ['wss://t0ken@live.example failed', 'wss://[redacted]@live.example failed'],
  ['{"Authorization": "Basic a\\"b", "x": 1}', '{"Authorization": "[redacted]", "x": 1}'],
  ['Authorization: Bearer abc, def\nAccept: text/plain', 'Authorization: [redacted]\nAccept: text/plain'],
  ['set-cookie=session=abc; Path=/', 'set-cookie= [redacted]'],
  [
    '{"password":"correct horse, battery","api-key": "k7","page":2}',
    '{"password":"[redacted]","api-key": "[redacted]","page":2}',
  ],
  ['login failed: secret=hunter2, retry', 'login failed: secret=[redacted], retry'],
  ['Error: boom\n    at send (/home/me/app.js:1:2)\n    at next\nend', 'Error: boom\nend'],
  ['refused: Bearer k2J9dkcl20dkLL', 'refused: Bearer [redacted]'],
  ['see https://a.example/x, or ask me@a.example', 'see https://a.example/x, or ask me@a.example'],
])('%s is shown without its secrets', (text, shown) => {
  expect(redactSecrets(text)).toBe(shown)
  expect(redactSecrets(shown)).toBe(shown)
})

test('long error texts are cut, and hostile ones take no time', () => {
  expect(redactSecrets('x'.repeat(5000))).toHaveLength(2000)
  for (const piece of ['a.', 'token ', 'https://a', '"password', ' at', '\n ']) {
    const text = piece.repeat(200_000)
    expect(processorTime(() => redactSecrets(text))).toBeLessThan(2000)
  }
})

test('members with secret names are left out at any depth', () => {
  const value = { user: { name: 'a', apiKey: 'b', x_token: 'c' }, list: [{ Authorization: 'd' }, null] }
  expect(redactSecretKeys(value)).toEqual({ user: { name: 'a' }, list: [{}, null] })
})

const failed = {
  protocol: 'http',
  method: 'get',
  url: 'http://a.example?key=abc',
  message: 'password=x failed',
}

test('an error is copied and explained to the assistant without secrets', () => {
  expect(troubleshootText(failed)).toBe(
    'Protocol: http\nMethod: GET\nURL: http://a.example?key=[redacted]\nError: password=[redacted] failed',
  )
  expect(troubleshootText({ protocol: 'websocket', method: 'GET', message: '<x>' })).toBe(
    'Protocol: websocket\nURL: —\nError: <x>',
  )
  expect(troubleshootPrompt(i18n.t, { ...failed, method: ' ', message: '<x>' })).toBe(
    `Troubleshoot this API request failure. Give the likely causes and concrete, ordered fixes.

Protocol: http
Method: —
URL: http://a.example?key=[redacted]
Error: <x>`,
  )
})

test.each([
  ["EACCES: permission denied, open 'a.pem'", 'Cannot read the local file.'],
  ['ERR_SSL_TLSV13_ALERT_CERTIFICATE_REQUIRED', 'The server requires a client certificate.'],
  ['unable to verify the first certificate', 'Certificate verification failed.'],
  ['connect ECONNREFUSED 127.0.0.1:80 token=abc', 'Connection refused.'],
  ['getaddrinfo ENOTFOUND api.example.con', 'Host not found.'],
  ['write EPROTO 0:error:0A00010B:SSL routines:ssl3_get_record:wrong version number', 'Try http.'],
  ['socket hang up (ECONNRESET)', 'without an answer'],
])('%s is explained', (text, explanation) => {
  const [first, ...rest] = explainConnectionError(text, i18n.t).split('\n')
  expect(first).toContain(explanation)
  expect(rest.join('\n')).toBe(redactSecrets(text))
})

test('an error without an explanation shows no secret either', () => {
  expect(explainConnectionError('refused token=abc', i18n.t)).toBe('refused token=[redacted]')
})
