// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { fingerprint } from '../../base/fingerprint'
import type { DatabaseDesign } from '../core/design/database-design'

const name = 'korrindal:data-model-designs:v1'
const key = 'shop:mysql'

const design = (summary: string, description = ''): DatabaseDesign => ({
  version: 1,
  summary,
  assumptions: [],
  tables: [
    {
      name: 'users',
      description,
      columns: [
        {
          name: 'id',
          type: 'integer',
          format: 'int64',
          primaryKey: true,
          nullable: false,
          unique: false,
          description: '',
        },
      ],
      indexes: [],
    },
  ],
})

async function start(stored?: object, version = 2) {
  vi.resetModules()
  if (stored) localStorage.setItem(name, JSON.stringify({ state: { designs: stored }, version }))
  const { useDataModelDesignsStore } = await import('./designs-store')
  return useDataModelDesignsStore.getState
}

beforeEach(() => localStorage.clear())

test('each change of design or document is a version, and the first one stays the baseline', async () => {
  const state = await start()
  const numbers = () => state().designs[key]!.history!.map(({ number }) => number)
  state().confirmBaseline(key)
  expect(state().designs).toEqual({})

  state().save(key, design('one'), 'a')
  state().save(key, design('one'), 'a')
  expect(numbers()).toEqual([1])
  state().save(key, design('one'), 'b')
  state().save(key, design('two'), 'b')
  expect(numbers()).toEqual([1, 2, 3])
  expect(state().designs[key]).toMatchObject({
    sourceFingerprint: fingerprint('b'),
    baseline: { summary: 'one' },
    baselineConfirmed: false,
    autoUpdate: false,
  })

  state().confirmBaseline(key)
  const { baseline, baselineRevisionId, history } = state().designs[key]!
  expect([baseline.summary, baselineRevisionId]).toEqual(['two', history![2]!.id])

  expect(() => state().save(key, { ...design('x'), tables: [] }, 'b')).toThrow('Expected 1–100 tables.')
  expect(numbers()).toEqual([1, 2, 3])
})

test('old versions go, their numbers stay', async () => {
  const state = await start()
  const numbers = () => state().designs[key]!.history!.map(({ number }) => number)
  for (let version = 1; version <= 26; version++) state().save(key, design(`${version}`), 'a')
  expect([numbers().length, numbers()[0], numbers().at(-1)]).toEqual([25, 2, 26])
  for (const version of [1, 2]) state().save(key, design(`${version}`, 'x'.repeat(300_000)), 'a')
  expect(numbers()).toEqual([28])
  for (const version of [1, 2, 3]) state().save(key, design(`${version}`, 'x'.repeat(100_000)), 'a')
  expect(numbers()).toEqual([30, 31])
})

test('a record from before there were versions has one', async () => {
  const old = { plan: design('old'), source: 'text', updatedAt: '2024-01-01T00:00:00.000Z', autoUpdate: true }
  const state = await start({ [key]: old }, 1)
  expect(state().designs[key]).toMatchObject({ sourceFingerprint: fingerprint('text'), autoUpdate: false })
  expect(state().designs[key]).not.toHaveProperty('source')
  state().save(key, design('new'), 'text')
  expect(state().designs[key]!.history!.map(({ id, number }) => [id === 'legacy', number])).toEqual([
    [true, 1],
    [false, 2],
  ])
})

test('what cannot be read is set aside and stored again, not lost', async () => {
  const good = { plan: design('good'), sourceFingerprint: 'f', updatedAt: 'now' }
  const bad = { ...good, history: [{ id: 'a', number: 1.5 }] }
  const state = await start({ good, bad })
  expect(Object.keys(state().designs)).toEqual(['good'])
  state().setAutomatic('good', true)
  window.dispatchEvent(new Event('pagehide'))
  const { state: stored } = JSON.parse(localStorage.getItem(name)!)
  expect(stored.unreadable.bad).toEqual(bad)
  expect(stored.designs.good.autoUpdate).toBe(true)
})
