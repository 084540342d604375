/*
 * Makes one HttpServer after another over the same folder, as restarts of the program would, and
 * checks what each still knows. The process they start is a small script, written into that
 * folder, whose behaviour depends on the spec it is given. Each part needs what the one before has
 * left behind.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Mocks } from '../mock/mocks'
import { hostForTests } from '../test/host-for-tests'
import { HttpServer } from './http-server'

/**
 * Fails with words for missing.yaml, and for short.yaml reports its address and then closes its
 * channel. With another spec the message listener keeps it running.
 */
const program = `
const spec = process.argv[process.argv.indexOf('--spec') + 1]
if (spec === 'missing.yaml') {
  console.error('There is no missing.yaml.')
  process.exit(1)
}
process.send({ url: 'http://127.0.0.1:1/mcp?' + process.argv.slice(3).join() })
process.on('message', () => {})
if (spec === 'short.yaml') process.disconnect()
`

test('the server of agents is there again after a restart as they know it, until its user stops it', async () => {
  const { folder } = hostForTests()
  const path = join(folder, 'program.cjs')
  writeFileSync(path, program)
  /** As the program makes it at each start. */
  const started = async () => {
    const server = new HttpServer(path, folder, new Mocks())
    onTestFinished(async () => void (await server.end()))
    await server.resume()
    return server
  }
  const first = await started()
  expect(first.status, 'nobody has asked for one').toEqual({ running: false })
  const { token } = await first.start({ specPath: 'a.yaml', port: 4000 })
  expect(token).toMatch(/^[\w-]{32}$/)
  const other = await first.start({
    specPath: 'b.yaml',
    port: 4000,
    baseUrl: 'http://shop.test',
    mockPort: 4010,
  })
  expect(other).toMatchObject({ running: true, specPath: 'b.yaml', token, endpoint: '/mcp' })
  // Ending keeps what the next instance resumes from, whereas the stop further down removes the
  // file.
  await first.end()

  const second = await started()
  expect(second.status, 'agents know its address and token, and it calls the same backend').toEqual(other)
  await expect(second.start({ specPath: 'missing.yaml' })).rejects.toThrow('There is no missing.yaml.')
  expect(second.status).toEqual({ running: false })
  await second.start({ specPath: 'short.yaml' })
  // The process is gone only some time after its start was reported, so the status is polled.
  await expect.poll(() => second.status).toEqual({ running: false })
  // The token has outlasted a failed start and a process that ended by itself.
  expect(await second.start({ specPath: 'a.yaml' })).toMatchObject({ running: true, token })
  await second.stop()

  const third = await started()
  expect([third.status, existsSync(join(folder, 'dev-mcp-http.json'))]).toEqual([{ running: false }, false])
})
