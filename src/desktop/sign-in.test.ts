import { EventEmitter } from 'node:events'
import type { Browser } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { newIdentity } from './own-identity'
import { signIn } from './sign-in'

/** A browser whose user is led from page to page, as a server does that may know him already. */
function browserLedTo(pages: string[], { closes = false } = {}) {
  const asked: string[] = []
  const protocol = Object.assign(new EventEmitter(), {
    async send(command: string, { requestId }: { requestId?: string } = {}) {
      if (command === 'Fetch.continueRequest') asked.push(requestId!)
      if (command !== 'Page.navigate') return {}
      for (const url of pages) {
        const [address, urlFragment] = url.split(/(?=#)/)
        protocol.emit('Fetch.requestPaused', { requestId: url, request: { url: address, urlFragment } })
      }
      if (closes) page.emit('close')
      return {}
    },
  })
  const page = Object.assign(new EventEmitter(), { createCDPSession: async () => protocol })
  const context = { newPage: async () => page, close: vi.fn(async () => {}) }
  return { asked, context, browser: { createBrowserContext: async () => context } as unknown as Browser }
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
  const { browser, context, asked: opened } = browserLedTo([...others, `${callback}?code=1#token=2`])
  expect(await signIn(browser, asked, stay)).toBe(`${callback}?code=1#token=2`)
  expect(opened, 'nobody listens at the callback: it is never asked for').toEqual(others)
  expect(context.close).toHaveBeenCalledOnce()
})

test('a window that is closed, or a sign-in that is called off, ends with nothing', async () => {
  const closed = browserLedTo([], { closes: true })
  expect(await signIn(closed.browser, asked, stay)).toBeNull()
  const left = browserLedTo([])
  expect(await signIn(left.browser, asked, AbortSignal.abort())).toBeNull()
  expect(left.context.close).toHaveBeenCalledOnce()
})
