import { execFile } from 'node:child_process'
import { createServer } from 'node:http'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { listenLocally } from '../listen-locally'
import { isOwnUser } from './own-user'

const nobody = 65_534
const canBeNobody = process.platform === 'linux' && process.getuid!() === 0

test.skipIf(!canBeNobody)('another user of this machine is told from our own', async () => {
  const server = createServer(async ({ socket }, response) => response.end(String(await isOwnUser(socket))))
  const address = await listenLocally(server)
  onTestFinished(() => void server.close())
  const ask = (uid: number) =>
    promisify(execFile)(
      process.execPath,
      ['-e', `fetch('${address}').then((answer) => answer.text()).then(console.log)`],
      { uid, cwd: '/' },
    )
  expect((await ask(0)).stdout.trim()).toBe('true')
  expect((await ask(nobody)).stdout.trim()).toBe('false')
})
