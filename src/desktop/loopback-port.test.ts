/*
 * Runs real servers on both loopback addresses to check how a port is chosen, stored and insisted
 * on. The steps build on each other: the port won first is kept, freed, occupied by another server
 * and finally taken again.
 */
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hostForTests } from '../host/test/host-for-tests'
import { keepPort, listenOnFirst, portsOf } from './loopback-port'

const server = (name: string) => {
  const made = createServer((_, response) => response.end(name))
  onTestFinished(() => void made.close())
  return made
}
const answerAt = async (host: string, port: number) => {
  // Without a shared agent each request opens its own connection, so none left from an earlier
  // server can answer.
  const asked = request({ host, port, agent: false }).end()
  return once(asked, 'response').then(
    ([answer]) => text(answer),
    () => 'nobody',
  )
}

test('a data folder keeps its port, and no other program gets visits to it', async () => {
  // An empty value counts as unset, so the port comes from the data folder.
  vi.stubEnv('KORRINDAL_PORT', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { folder } = hostForTests()
  expect((await portsOf(folder)).length, 'a first start may choose').toBeGreaterThan(1)

  const other = server('theirs').listen(0, '::1')
  await once(other, 'listening')
  const { port: taken } = other.address() as AddressInfo
  const ours = server('ours')
  const end = await listenOnFirst(ours, [taken, 0])
  const { port } = ours.address() as AddressInfo
  expect(port, 'half of the visits would go to the other program').not.toBe(taken)
  expect(await Promise.all(['127.0.0.1', '::1'].map((host) => answerAt(host, port)))).toEqual([
    'ours',
    'ours',
  ])
  await keepPort(folder, port)
  end()
  ours.close()
  expect(await Promise.all(['127.0.0.1', '::1'].map((host) => answerAt(host, port)))).toEqual([
    'nobody',
    'nobody',
  ])

  const busy = server('theirs').listen(port, '127.0.0.1')
  await once(busy, 'listening')
  const again = server('again')
  await expect(
    portsOf(folder).then((ports) => listenOnFirst(again, ports)),
    'elsewhere all work would seem lost',
  ).rejects.toThrow(`Another program uses port ${port},`)
  busy.close()
  await once(busy, 'close')
  const endAgain = await listenOnFirst(again, await portsOf(folder))
  // The twin accepts on ::1 and hands the connection to this server.
  expect(await answerAt('::1', port)).toBe('again')
  endAgain()
})
