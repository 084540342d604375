/*
 * Starts the built application, sends requests through it to a local server and checks that no
 * process it started survives a quit or a kill. It runs on Linux only, because the process tree is
 * read from /proc. The first request proves that scripts run; the second is left hanging, so the
 * application ends while work is under way.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { isAlive, openApp } from './app'

/** All processes that the program has started, and theirs. */
function descendants(pid: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      try {
        // A line such as "42 (my app) S 7 ..." is cut after the last ") ", as the name may itself
        // hold spaces or brackets. What remains starts with "S 7", and its second word is the
        // parent.
        const parent = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').at(-1)!.split(' ')[1]
        return [[Number(name), Number(parent)] as const]
      } catch {
        return [] // It has ended meanwhile.
      }
    })
  // Walks down from one snapshot of all pairs, so each child is followed by its own descendants.
  // The process asked about is not in the result.
  const childrenOf = (parent: number): number[] =>
    parents.filter(([, other]) => other === parent).flatMap(([child]) => [child, ...childrenOf(child)])
  return childrenOf(pid)
}

test.skipIf(process.platform !== 'linux').each(['quit', 'kill'] as const)(
  'a request with scripts goes out of the true application, and nothing outlives its %s',
  async (end) => {
    const app = await openApp()
    const server = createServer(({ url }, response) => {
      // One address that never answers.
      if (url !== '/slow') response.end('{"ok":true}')
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    // The request that is never answered would keep its connection open, so closing the server
    // alone would not end it.
    onTestFinished(() => void server.close().closeAllConnections())
    const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

    const answer = await app.page.evaluate(
      (serverUrl) =>
        window.protocolApi!.send({
          spec: {},
          sessionId: 'one',
          serverUrl,
          target: { path: '/', method: 'GET' },
          variables: {},
          scripts: { after: 'pm.test("ok", () => pm.expect(pm.response.json()).to.eql({ ok: true }))' },
        }),
      serverUrl,
    )
    expect(answer.result.scripts?.assertions).toEqual([{ name: 'ok', passed: true, skipped: false }])

    // Not awaited, since no answer will come. The rejection that follows the end of the
    // application is swallowed here.
    await app.page.evaluate((serverUrl) => {
      const target = { path: '/slow', method: 'GET' }
      void window.protocolApi!.send({ spec: {}, sessionId: 'two', serverUrl, target }).catch(() => {})
    }, serverUrl)
    // Must be taken before the end: once a parent is gone, its children can no longer be found
    // through it.
    const started = descendants(app.process.pid!)
    expect(started.length).toBeGreaterThan(2)
    await app[end]()
    await expect.poll(() => started.filter(isAlive)).toEqual([])
  },
)
