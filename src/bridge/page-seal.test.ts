// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest'
import { sealWith } from './page-seal'
import { sealedStorage } from './sealed-storage'

/**
 * A 32-byte key filled with one number, so different numbers give different keys.
 */
const key = (fill: number) => new Uint8Array(32).fill(fill)
/**
 * Each call wraps the same localStorage anew, as a reloaded page would; the entry named pass stays
 * in the clear.
 */
const open = (seal = sealWith(key(1))) => sealedStorage(localStorage, seal, 'pass')
beforeEach(() => localStorage.clear())

test('sealed storage is used like any other, and its browser sees no value', () => {
  const storage = open()
  // A leading byte order mark and letters of several bytes, about 60,000 UTF-16 units in all, must
  // come back unchanged.
  const text = `\ufeffsecret ${'ü🐟'.repeat(20_000)}`
  storage.setItem('a', text)
  storage.b = 'secret'
  storage.setItem('pass', 'open')
  expect(Object.values(localStorage).filter((value) => value.includes('secret'))).toEqual([])
  expect(localStorage.getItem('pass')).toBe('open')

  const later = open()
  expect([later.getItem('a') === text, later.b, later.getItem('pass')]).toEqual([true, 'secret', 'open'])
  // A missing entry is null through getItem but undefined as a property.
  expect([later.getItem('none'), later.none, later.length]).toEqual([null, undefined, 3])
  expect(Object.keys(later).sort()).toEqual(['a', 'b', 'pass'])
  expect(Object.entries(later)).toContainEqual(['b', 'secret'])
  later.removeItem('a')
  expect('a' in later).toBe(false)
})

test('what lies there in the clear is read, and what another key has sealed is kept', () => {
  localStorage.setItem('old', 'plain')
  open().setItem('a', 'mine')
  const other = open(sealWith(key(2)))
  expect([other.getItem('old'), other.getItem('a')]).toEqual(['plain', null])
  other.setItem('a', 'yours')
  // Writing over a value of another key has moved it to a.unreadable; put back in its place, it
  // opens with its own key again.
  localStorage.setItem('a', localStorage.getItem('a.unreadable')!)
  expect(open().getItem('a')).toBe('mine')
})

test('a page that is not let in reads and writes nothing', () => {
  open().setItem('a', 'mine')
  // Without a seal, the write is dropped and the value already stored survives.
  const locked = sealedStorage(localStorage, undefined, 'pass')
  locked.setItem('a', 'lost')
  expect(locked.getItem('a')).toBeNull()
  expect(open().getItem('a')).toBe('mine')
})
