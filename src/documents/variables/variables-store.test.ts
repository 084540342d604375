// @vitest-environment jsdom
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Variable } from '../../request/model/variables'

const key = 'korrindal.request.variables.v1'
/**
 * The id is the name, so two variables made with one name count as the same when lists are merged.
 */
const make = (name: string, value: string, more: Partial<Variable> = {}): Variable => ({
  id: name,
  name,
  value,
  scope: 'globals',
  enabled: true,
  ...more,
})
const record = (...variables: Variable[]) =>
  JSON.stringify({ state: { servers: [], activeServerId: '', variables }, version: 0 })

/** The store as a new page makes it, on a host that keeps `stored`, or in a browser tab. */
async function open(host?: { stored: string | null; locked?: boolean; full?: boolean }) {
  // A full host refuses and leaves `stored` as it was.
  const write = vi.fn(async (value: string) => {
    if (host!.full) return { success: false, error: 'The disk is full' }
    host!.stored = value
    return { success: true }
  })
  const read = async () =>
    host!.locked ? { success: false, error: '' } : { success: true, value: host!.stored }
  // Has to come before the import: the store chooses between host and browser once, while its
  // module is evaluated. Without a host this is undefined, as in a browser tab.
  vi.stubGlobal('environmentStorageApi', host && { read, write })
  // Gives each call modules with a fresh state, as a new page has, while `localStorage` stays.
  vi.resetModules()
  const { useVariablesStore, flushEnvironmentStorage } = await import('./variables-store')
  const { useEnvironmentSaveState } = await import('./environment-storage')
  // On a host the store does not read by itself when it is made.
  if (host) await Promise.resolve(useVariablesStore.persist.rehydrate()).catch(() => {})
  return {
    write,
    flush: flushEnvironmentStorage,
    state: useVariablesStore.getState,
    failed: () => useEnvironmentSaveState.getState().failed,
  }
}
afterEach(() => localStorage.clear())

test('the host keeps everything but local variables, the latest state last', async () => {
  const host = { stored: record(make('a', '1')) }
  const { state, flush, write } = await open(host)
  expect(state().variables).toEqual([make('a', '1')])
  // The local variable stays in the state, and so in the next list too, but must be missing from
  // the stored record.
  state().setVariables([make('token', 's3cret'), make('mine', 'x', { scope: 'local' })])
  state().setVariables([...state().variables, make('b', '2')])
  // Sets what is there already, which must not lead to another write.
  state().setActiveServerId(state().activeServerId)
  await flush()
  expect(host.stored).toBe(record(make('token', 's3cret'), make('b', '2')))
  // The changes are made in one go, before the queued write runs, so the latest text stands for
  // all of them.
  expect(write.mock.calls.length).toBeLessThanOrEqual(2)
})

test('what can not be read is never written over', async () => {
  const host = { stored: record(make('a', '1')), locked: true }
  const { state, failed, flush, write } = await open(host)
  // The failed read leaves the storage unreadable, so this change only marks a failure and never
  // gets to the host.
  state().setVariables([make('new', '1')])
  await expect(flush()).rejects.toThrow('Environment changes have not been saved.')
  expect([failed(), write.mock.calls.length]).toEqual([true, 0])
})

test('a refused write is told, and made up for at the next occasion', async () => {
  const host = { stored: null as string | null, full: true }
  const { state, failed, flush } = await open(host)
  state().setVariables([make('a', '1')])
  await expect(flush()).rejects.toThrow('Environment changes have not been saved.')
  expect(failed()).toBe(true)
  host.full = false
  // Needs no new change: the refused text is still waiting, and `flush` sends it again.
  await flush()
  expect([failed(), host.stored]).toEqual([false, record(make('a', '1'))])

  // Has to come before the refusal, which sets the timer for the next attempt.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  host.full = true
  state().setVariables([make('a', '2')])
  await expect(flush()).rejects.toThrow('Environment changes have not been saved.')
  host.full = false
  // As long as `retryMs`; the async form also lets the promises of the write settle.
  await vi.advanceTimersByTimeAsync(10_000)
  expect([failed(), host.stored], 'by itself, too').toEqual([false, record(make('a', '2'))])
})

test.each([
  [
    'the host has what it had',
    0,
    [make('a', '1'), make('b', '1')],
    [make('a', '2'), make('b', '1'), make('c', '1')],
  ],
  [
    'the first of them has arrived',
    1,
    [make('a', '2'), make('b', '1')],
    [make('a', '2'), make('b', '1'), make('c', '1')],
  ],
  [
    'another page has changed it since',
    0,
    [make('b', '3')],
    [make('b', '3'), make('a', '2'), make('c', '1')],
  ],
])(
  'changes that never reached the host come with the next page: %s',
  async (_, arrived, stored, expected) => {
    const host = { stored: record(make('a', '1'), make('b', '1')) }
    const { state, write } = await open(host)
    // From here on the host does not answer, and `stored` no longer follows what is written.
    write.mockReturnValue(new Promise(() => {}))
    // Confirms the first write alone; the second stays open.
    if (arrived) write.mockResolvedValueOnce({ success: true })
    state().setVariables([make('a', '2'), make('b', '1')])
    // Lets the first write begin, so that the second change has to queue behind it.
    await Promise.resolve()
    state().setVariables([...state().variables, make('c', '1')])
    // An open first write holds the second back, which makes one call; a confirmed one lets it go,
    // which makes two.
    await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(arrived + 1))

    host.stored = record(...stored)
    const next = await open(host)
    // In the last case `b` was not changed here, so the other page's `3` stays, while `a` with `2`
    // and the new `c` are put after it.
    expect(next.state().variables).toEqual(expected)
    await next.flush()
    // Neither the entry of the page that is gone nor the new page's own may remain once the host
    // has confirmed.
    expect([host.stored, localStorage.length]).toEqual([record(...expected), 0])
  },
)

test('variables of an early version move from the page to the host', async () => {
  localStorage.setItem(key, record(make('a', '1')))
  const host = { stored: null as string | null, full: true }
  // The host refuses the copy, so reading fails before the record in the page is removed.
  expect((await open(host)).failed()).toBe(true)
  expect(localStorage.getItem(key), 'until it has arrived').toBe(record(make('a', '1')))
  host.full = false
  expect((await open(host)).state().variables).toEqual([make('a', '1')])
  expect([host.stored, localStorage.getItem(key)]).toEqual([record(make('a', '1')), null])
})

test('a browser tab forgets secrets with the page', async () => {
  const first = await open()
  first
    .state()
    .setVariables([make('apiKey', 's3cret'), make('flagged', 's3cret', { secret: true }), make('a', '1')])
  // `apiKey` bears no mark and `flagged` does, yet both are stored empty, while the page itself
  // keeps their values.
  expect(localStorage.getItem(key)).not.toContain('s3cret')
  expect(first.state().variables[0]!.value).toBe('s3cret')
  expect((await open()).state().variables.map(({ name, value }) => [name, value])).toEqual([
    ['apiKey', ''],
    ['flagged', ''],
    ['a', '1'],
  ])
})

test('a variable that its user has marked as secret stays one when a script changes it', async () => {
  const { state } = await open()
  const pin = make('flavour', 'first-one', { secret: true })
  state().setVariables([pin])
  // The script reports a name and a value only, so the mark has to come from the variable that is
  // there.
  state().applyScriptScopes({ prerequest: [], test: [{ globals: { flavour: 'second-one' } }] }, [pin])
  expect(state().variables).toMatchObject([{ value: 'second-one', secret: true }])
  // Imported without a reset: this is the same module in which the store has registered its
  // secrets.
  const { secretsOfPage } = await import('../../platform/secrets-of-page')
  expect([...(await secretsOfPage())]).toContain('second-one')
  expect(localStorage.getItem(key)).not.toContain('second-one')
})

test('a damaged record is set aside before anything is written', async () => {
  localStorage.setItem(key, '{"state": {"vari')
  const { state } = await open()
  state().setVariables([make('a', '1')])
  // The copy is made while the store reads, so the change above can take the key without losing
  // the old text.
  expect(localStorage.getItem(`${key}.unreadable`)).toBe('{"state": {"vari')
})
