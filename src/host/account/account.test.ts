import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listenLocally } from '../listen-locally'
import { hostForTests } from '../test/host-for-tests'
import { serveAccount } from './serve-account'

const account = {
  user: { displayName: 'Ann', email: 'ann@example.com' },
  credits: { name: 'Free', remaining: 50, allowance: 200, resetsAt: '2030-01-01T00:00:00Z' },
}

/** The hosted service, as far as an account needs it. */
async function startService() {
  let signedIn = true
  const server = createServer((request, response) => {
    const route = `${request.method} ${request.url}`
    if (route === 'GET /api/ai/account' && signedIn) response.end(JSON.stringify(account))
    else if (route === 'GET /api/auth/csrf') {
      response.setHeader('set-cookie', 'csrf=paired; HttpOnly; Path=/')
      response.end('{"csrfToken":"token"}')
    } else if (route === 'POST /api/auth/logout') {
      const { cookie, 'x-csrf-token': token } = request.headers
      signedIn = !(cookie === 'csrf=paired' && token === 'token')
      response.writeHead(signedIn ? 403 : 204).end()
    } else response.writeHead(401).end()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('the account is shown until the user signs out', async () => {
  const { host, ask } = hostForTests()
  serveAccount(host, await startService())
  expect(await ask('account:summary')).toEqual({ success: true, account })
  expect(await ask('account:sign-out')).toEqual({ success: true })
  expect(await ask('account:summary')).toEqual({
    success: false,
    error: 'The hosted AI service answered 401.',
  })
})

test('a service that never answers is given up', async () => {
  const server = createServer(() => {})
  const silent = await listenLocally(server)
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const timeout = AbortSignal.timeout.bind(AbortSignal)
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 1000))
  const { host, ask } = hostForTests()
  serveAccount(host, silent)
  expect(await ask('account:summary')).toMatchObject({ success: false })
})

test('without a service the answer says so', async () => {
  const { host, ask } = hostForTests()
  serveAccount(host, undefined)
  expect(await ask('account:summary')).toMatchObject({ success: false, code: 'not_configured' })
})
