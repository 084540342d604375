import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listenLocally } from '../listen-locally'
import { proxyByScript } from './proxy-script'

const serve = async (script: string) => {
  const server = createServer((_, response) => response.end(script))
  onTestFinished(() => void server.close())
  return `${await listenLocally(server)}/proxy.pac`
}

test("a company's script chooses the proxy for each address, and can't hold us up", async () => {
  const script = await serve(`
    function FindProxyForURL(url, host) {
      if (isPlainHostName(host) || dnsDomainIs(host, '.corp.example')) return 'DIRECT'
      if (shExpMatch(url, 'https:*')) return 'HTTPS safe.corp.example:443; DIRECT'
      return url.indexOf('secret') < 0 ? 'PROXY proxy.corp.example:8080' : 'PROXY told'
    }`)
  const proxyFor = (url: string) => proxyByScript(new URL(url), script)
  expect(await proxyFor('http://intranet/')).toBeUndefined()
  expect(await proxyFor('https://git.corp.example/')).toBeUndefined()
  expect(await proxyFor('https://a.example/')).toBe('https://safe.corp.example:443')
  expect(await proxyFor('http://a.example/secret')).toBe('http://proxy.corp.example:8080')

  const endless = await serve('function FindProxyForURL() { while (true); }')
  await expect(proxyByScript(new URL('http://a.example'), endless)).rejects.toThrow(
    /chosen by the script .*, which failed: interrupted.* Name the proxy in the settings\.$/,
  )
})

test("at home the company's script can't be reached; back at work it counts at once", async () => {
  let answer: string | undefined
  const server = createServer((_, response) => {
    if (answer) response.end(answer)
    else response.destroy()
  })
  onTestFinished(() => void server.close())
  const script = `${await listenLocally(server)}/proxy.pac`
  const proxy = () => proxyByScript(new URL('http://a.example'), script)
  expect(await proxy()).toBeUndefined()
  // As hotels answer whatever they are asked.
  answer = '<html>Welcome! Please sign in.</html>'
  await expect(proxy()).rejects.toThrow('Name the proxy in the settings.')
  answer = "function FindProxyForURL() { return 'PROXY proxy.corp.example:8080' }"
  expect(await proxy()).toBe('http://proxy.corp.example:8080')
})

test('a script is read once for many requests, and again when the company may have changed it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let reads = 0
  const server = createServer((_, response) =>
    response.end(`function FindProxyForURL() { return 'SOCKS proxy${++reads}:1' }`),
  )
  onTestFinished(() => void server.close())
  const script = `${await listenLocally(server)}/proxy.pac`
  const proxy = () => proxyByScript(new URL('http://a.example'), script)
  expect(await Promise.all([proxy(), proxy()])).toEqual(['socks5://proxy1:1', 'socks5://proxy1:1'])
  vi.setSystemTime(Date.now() + 4 * 60_000)
  expect(await proxy()).toBe('socks5://proxy1:1')
  vi.setSystemTime(Date.now() + 2 * 60_000)
  expect(await proxy()).toBe('socks5://proxy2:1')
})
