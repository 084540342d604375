import { expect, test } from 'vitest'
import { isValidProxyUrl } from './proxy-url'

test.each([
  ['http://proxy.example:8080', true],
  ['https://user:secret@proxy.example/', true],
  ['http://proxy.example/?', true],
  ['', false],
  ['proxy.example:8080', true],
  ['127.0.0.1:8080', true],
  ['127.0.0.1:80800', false],
  ['http://proxy.example/path', false],
  ['http://proxy.example/?query', false],
  ['http://proxy.example/#part', false],
  ['socks5://proxy.example:1080', true],
  ['ftp://proxy.example', false],
])('%s as a custom proxy: %s', (url, valid) => {
  expect(isValidProxyUrl({ mode: 'custom', url })).toBe(valid)
  expect(isValidProxyUrl({ mode: 'system', url })).toBe(true)
})
