import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { aiRelay } from '../ai/web-relay'
import { publishInBrowser } from '../cloud-hosting/publish-in-browser'
import { Documentation } from '../dev-mcp/documentation'
import { listenLocally } from '../listen-locally'
import { openRelay } from '../sessions/grpc/open-relay'
import { hostForTests } from '../test/host-for-tests'
import { isOwnUser } from './own-user'

vi.mock('./own-user', { spy: true })

const nobody = 65_534
const canBeNobody = process.platform === 'linux' && process.getuid!() === 0

test.skipIf(!canBeNobody)('another user is told from our own, whatever socket he calls from', async () => {
  const server = createServer(async ({ socket }, response) => response.end(String(await isOwnUser(socket))))
  const address = await listenLocally(server)
  onTestFinished(() => void server.close())
  // Java, for one, calls an address of IPv4 from a socket of IPv6.
  const addresses = [address, address.replace('127.0.0.1', '[::ffff:127.0.0.1]')]
  const texts = `${JSON.stringify(addresses)}.map(async (address) => (await fetch(address)).text())`
  const ask = async (uid: number) => {
    const script = `Promise.all(${texts}).then((answers) => console.log(...answers))`
    const { stdout } = await promisify(execFile)(process.execPath, ['-e', script], { uid, cwd: '/' })
    return stdout.trim()
  }
  expect(await ask(0)).toBe('true true')
  expect(await ask(nobody)).toBe('false false')
})

/** Each with an address that stands in the list of processes, and what whoever has read it there gets. */
const servers: Record<string, () => Promise<unknown>> = {
  async 'documentation of code'() {
    const { address, id } = await new Documentation(hostForTests().folder).show({
      root: '/',
      name: 'a',
      text: 'a: 1',
    })
    return (await fetch(new URL(`/document/${id}`, address))).status
  },
  async 'the model of the environment'() {
    const relay = aiRelay('key', { KORRINDAL_MODEL: 'm', KORRINDAL_MODEL_ADDRESS: 'http://127.0.0.1:1' })
    const server = createServer((request, response) => relay(request, response, () => {}))
    onTestFinished(() => void server.close())
    const address = await listenLocally(server)
    return (await fetch(`${address}/api/auth/csrf`, { headers: { cookie: 'kr_enter=key' } })).status
  },
  async 'a document on its way to Cloud'() {
    const { shell } = hostForTests()
    const canceled = new AbortController()
    const published = publishInBrowser({ cloudOrigin: '', request: {} as never }, {
      shell,
      script: '',
      canceled: canceled.signal,
    } as never)
    await vi.waitFor(() => expect(shell.openExternal).toHaveBeenCalled())
    const { origin, hash } = new URL(shell.openExternal.mock.lastCall![0])
    const socket = new WebSocket(origin.replace('http', 'ws'), ['korrindal', hash.slice(1)], { origin })
    const [answer] = await Promise.race([once(socket, 'unexpected-response'), once(socket, 'open')])
    if (!answer) socket.terminate()
    canceled.abort(new Error('Canceled.'))
    await published
    return answer ? 401 : 'open'
  },
  async 'a connection over the proxy'() {
    const heard: string[] = []
    const far = createServer()
    far.on('connection', (socket) =>
      socket.on('data', (data) => {
        heard.push(String(data))
        socket.end()
      }),
    )
    onTestFinished(() => void far.close())
    const { port } = new URL(await listenLocally(far))
    const relay = await openRelay(async () => connect(Number(port), '127.0.0.1'))
    onTestFinished(relay.close)
    const socket = connect(Number(relay.host.split(':')[1]), '127.0.0.1').on('error', () => {})
    socket.resume().write('hello')
    await once(socket, 'close')
    return heard.length
  },
}

test('no server of ours answers another user, whatever he has read in the list of processes', async () => {
  vi.mocked(isOwnUser).mockResolvedValue(false)
  const answers = Object.entries(servers).map(async ([name, ask]) => [name, await ask()])
  expect(Object.fromEntries(await Promise.all(answers))).toEqual({
    'documentation of code': 404,
    'the model of the environment': 404,
    'a document on its way to Cloud': 401,
    'a connection over the proxy': 0,
  })
})
