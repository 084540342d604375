// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keepFormsWith } from '../form-keeper'
import { writeEverything } from '../last-writes'
import { type AppSettings, defaultSettings } from './app-settings'
import { useAppSettingsStore } from './settings-store'
import { useSettingsDraft } from './use-settings-draft'

const kept = new Map<string, unknown>()
keepFormsWith({
  read: async (name) => kept.get(name),
  keep: (name, value) => void (value ? kept.set(name, value) : kept.delete(name)),
})
const write = vi.fn(async (_: AppSettings): Promise<object> => ({ success: true }))
const stored = () => useAppSettingsStore.getState().settings
const proxy = (url: string) => ({ ...defaultSettings.proxy, mode: 'custom' as const, url })

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('appSettingsApi', { write })
  useAppSettingsStore.setState({ settings: defaultSettings, loaded: true })
})
afterEach(() => void vi.useRealTimers())

function open() {
  const onLost = vi.fn()
  const form = renderHook(() => useSettingsDraft(onLost))
  return {
    ...form,
    onLost,
    edit: (patch: Partial<AppSettings>) => act(() => form.result.current.update(patch)),
  }
}
const later = (ms = 450) => act(() => vi.advanceTimersByTimeAsync(ms))

test('settings save themselves, after a failure too, over what somebody else has changed meanwhile', async () => {
  const { result, edit, unmount } = open()
  edit({ maxRedirects: 1 })
  await later(200)
  edit({ maxRedirects: 2 })
  expect([result.current.status, write.mock.calls.length]).toEqual(['saving', 0])
  await act(() => useAppSettingsStore.getState().save({ ...stored(), language: 'de-DE' }))
  await later()
  expect([result.current.status, write.mock.calls.length, kept.size]).toEqual(['saved', 2, 0])
  expect(stored()).toMatchObject({ maxRedirects: 2, language: 'de-DE' })

  write.mockResolvedValueOnce({ success: false, error: 'The disk is full.' })
  edit({ maxRedirects: 3 })
  await later()
  expect([result.current.status, result.current.settings.maxRedirects]).toEqual(['error', 3])
  expect(stored().maxRedirects).toBe(2)
  edit({ strictSSL: false })
  await later()
  expect(stored()).toMatchObject({ maxRedirects: 3, strictSSL: false })
  unmount()
})

test('what was typed last is saved when the form goes, or its loss is told', async () => {
  const first = open()
  first.edit({ maxRedirects: 4 })
  first.unmount()
  await later(0)
  expect(stored().maxRedirects).toBe(4)
  const failed = open()
  write.mockResolvedValueOnce({ success: false, error: 'The disk is full.' })
  failed.edit({ maxRedirects: 8 })
  await later()
  failed.unmount()
  await later(0)
  expect(stored().maxRedirects).toBe(8)
  const second = open()
  second.edit({ maxRedirects: 5 })
  await writeEverything('quit')
  expect(stored().maxRedirects).toBe(5)
  write.mockResolvedValueOnce({ success: false, error: 'The disk is full.' })
  second.edit({ maxRedirects: 6 })
  second.unmount()
  await later(0)
  expect(second.onLost).toHaveBeenCalledExactlyOnceWith(new Error('The disk is full.'))
  kept.clear()
})

test('half an address of a proxy keeps nothing else from being saved, and is there the next time', async () => {
  const { edit, unmount } = open()
  edit({ proxy: proxy('http://'), maxRedirects: 7 })
  await later()
  expect(stored()).toMatchObject({ maxRedirects: 7, proxy: defaultSettings.proxy })
  unmount()
  const next = open()
  await later(0)
  expect(next.result.current.settings.proxy.url).toBe('http://')
  next.edit({ proxy: proxy('http://proxy.test:8080') })
  await later()
  expect([stored().proxy.url, kept.size]).toEqual(['http://proxy.test:8080', 0])
})

test('a browser keeps no password of a form', async () => {
  vi.stubGlobal('appSettingsApi', undefined)
  const { edit } = open()
  edit({ proxy: { ...proxy('http://'), username: 'ann', password: 'tulip' } })
  expect(kept.get('settings')).toMatchObject({ wanted: { proxy: { username: 'ann', password: '' } } })
  kept.clear()
})
