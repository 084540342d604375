/*
 * Checks the host's promises towards its services and windows: the order of endings, the gathering
 * of secrets, the wait for running requests, and questions to a single window. Each test builds
 * its own host, and windows are connected through `windowOf` where they are needed.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { hostForTests, windowOf } from './test/host-for-tests'

test('services end one after the other, the last one first, and a failure keeps none of the others', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { host } = hostForTests()
  const ended: string[] = []
  const ends = (name: string) => async () => {
    // If `shutdown` did not await each ending, it would return before a single name is in the
    // list.
    await pause(5)
    ended.push(name)
    if (name === 'second') throw new Error('It is stuck.')
  }
  for (const name of ['first', 'second', 'third']) host.onShutdown(ends(name))
  await host.shutdown()
  // The first call has emptied the list of endings, so this one adds no names.
  await host.shutdown()
  expect(ended).toEqual(['third', 'second', 'first'])
})

test('secrets come from whoever keeps some, and one that can not be read hides no other', async () => {
  const { host } = hostForTests()
  // The empty text must be dropped from the result.
  host.keepsSecrets(async () => ['one', ''])
  host.keepsSecrets(() => Promise.reject(new Error('It is locked.')))
  host.keepsSecrets(async () => ['two'])
  expect(await host.secrets()).toEqual(['one', 'two'])
})

test('what a page has asked for is done before the program ends, though nobody waits for ever', async () => {
  const { host } = hostForTests()
  const done: unknown[] = []
  host.handle(
    'terminal:write' as never,
    (async (ms: number, { gone }: { gone: AbortSignal }) => {
      await pause(ms)
      done.push([ms, gone.aborted])
    }) as never,
  )
  void windowOf(host).ask('terminal:write' as never, 20 as never)
  await host.settle()
  // `settle` makes the window leave before it waits, so the handler finds `gone` aborted after its
  // 20 ms, yet still runs to its end.
  expect([done, host.windows]).toEqual([[[20, true]], []])
  void windowOf(host).ask('terminal:write' as never, 10_000 as never)
  // After 10 ms the wait is given up, so the handler with 10,000 ms has added nothing.
  await host.settle(10)
  expect(done).toHaveLength(1)
})

test('a question goes to one window, and ends with its answer or with the window', async () => {
  const { host } = hostForTests()
  const [mine, other] = [windowOf(host), windowOf(host)]
  const question = { kind: 'confirm', title: '', text: 'Really?' } as never
  const ask = () => host.ask(host.windows[0]!, question)
  const answered = ask()
  const { id } = mine.heard('shell:ask')[0]!
  await mine.ask('shell:answer', { id, paths: ['yes'] })
  expect([await answered, other.heard('shell:ask')]).toEqual([['yes'], []])
  const wish = { documentId: 'd', name: 'Shop', foreign: [] }
  // An empty list is still a yes: `askForCredentials` takes only null as a refusal.
  for (const paths of [[], null]) {
    const allowed = host.askForCredentials(host.windows[0]!, wish)
    const question = mine.heard('shell:ask').at(-1)!
    expect(question).toMatchObject({ kind: 'credentials', wish })
    await mine.ask('shell:answer', { id: question.id, paths })
    expect(await allowed, `the answer ${JSON.stringify(paths)}`).toBe(paths !== null)
  }
  const left = ask()
  // Taken before it leaves, since the host then drops it from `windows`. A question to it
  // afterwards gives null at once, without being sent.
  const gone = host.windows[0]!
  mine.leave()
  expect([await left, await host.ask(gone, question)]).toEqual([null, null])
})
