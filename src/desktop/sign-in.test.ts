import { EventEmitter } from 'node:events'
import type { Browser } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { newIdentity } from './own-identity'
import { signIn } from './sign-in'

/** A browser whose user is led from page to page, as a server does that may know him already. */
function browserLedTo(pages: string[], { closes = false, errorText = '' } = {}) {
  const asked: string[] = []
  let proxy = ''
  const protocol = Object.assign(new EventEmitter(), {
    async send(command: string, { requestId }: { requestId?: string } = {}) {
      if (command === 'Fetch.continueRequest') asked.push(requestId!)
      if (command !== 'Page.navigate') return {}
      await new Promise(setImmediate)
      for (const url of pages) {
        const [address, urlFragment] = url.split(/(?=#)/)
        protocol.emit('Fetch.requestPaused', { requestId: url, request: { url: address, urlFragment } })
      }
      if (closes) page.emit('close')
      return { errorText }
    },
  })
  const page = Object.assign(new EventEmitter(), { createCDPSession: async () => protocol })
  const context = { newPage: async () => page, close: vi.fn(async () => void page.emit('close')) }
  const createBrowserContext = async ({ proxyServer }: { proxyServer: string }) => {
    proxy = proxyServer
    return context
  }
  return {
    asked,
    browser: { createBrowserContext } as unknown as Browser,
    /** Neither its window nor its way to the web outlives a sign-in. */
    async isOver() {
      expect(context.close).toHaveBeenCalledOnce()
      await expect(fetch(proxy)).rejects.toThrow('fetch failed')
    },
  }
}

const callback = 'https://app.example/signed-in'
const stay = new AbortController().signal
const asked = { callback, url: 'https://login.example/', network: {}, over: {}, identity: newIdentity() }

test('who signs in is followed up to our callback, past pages of the provider that only look like it', async () => {
  const others = [
    'https://login.example/signed-in?code=theirs',
    'http://app.example/signed-in?code=unsafe',
    'https://app.example/signed-in/later?code=other',
  ]
  const { browser, isOver, asked: opened } = browserLedTo([...others, `${callback}?code=1#token=2`])
  expect(await signIn(browser, asked, stay)).toBe(`${callback}?code=1#token=2`)
  const plain = browserLedTo([`${callback}?code=1`])
  expect(await signIn(plain.browser, asked, stay)).toBe(`${callback}?code=1`)
  expect(opened, 'nobody listens at the callback: it is never asked for').toEqual(others)
  await isOver()
})

test('a window that is closed, a sign-in that is called off and a page that can not be opened end at once', async () => {
  const closed = browserLedTo([], { closes: true })
  expect(await signIn(closed.browser, asked, stay)).toBeNull()
  const left = browserLedTo([])
  expect(await signIn(left.browser, asked, AbortSignal.abort())).toBeNull()
  await left.isOver()
  const lost = browserLedTo([], { errorText: 'net::ERR_NAME_NOT_RESOLVED' })
  await expect(signIn(lost.browser, asked, stay)).rejects.toThrow('ERR_NAME_NOT_RESOLVED')
  await lost.isOver()
})
