// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Opaque } from '../../bridge/answers'
import { defaultSettings } from './app-settings'

/** A host that keeps one record; each of its answers can be replaced. */
function fakeHost(config: Opaque | null) {
  const host = {
    config,
    read: vi.fn(async (): Promise<unknown> => ({ success: true, config: host.config })),
    write: vi.fn(async (next: Opaque): Promise<unknown> => {
      host.config = next
      return { success: true }
    }),
  }
  Object.assign(window, { appSettingsApi: host })
  return host
}

async function start() {
  vi.resetModules()
  const { settingsLoaded, useAppSettingsStore } = await import('./settings-store')
  await settingsLoaded
  return useAppSettingsStore.getState
}

beforeEach(() => {
  localStorage.clear()
  Reflect.deleteProperty(window, 'appSettingsApi')
})

test('the desktop keeps the record with the host', async () => {
  const host = fakeHost({ maxRedirects: 3 })
  const state = await start()
  expect(state()).toMatchObject({ loaded: true, settings: { ...defaultSettings, maxRedirects: 3 } })

  await Promise.all([1, 2].map((maxRedirects) => state().save({ ...defaultSettings, maxRedirects })))
  expect(host.write.mock.calls.map(([config]) => config.maxRedirects)).toEqual([1, 2])
  expect(state().settings.maxRedirects).toBe(2)
  expect(localStorage).toHaveLength(0)
})

test('a load reads what the save before it stored', async () => {
  fakeHost(null)
  const state = await start()
  void state().save({ ...defaultSettings, maxRedirects: 7 })
  await state().load()
  expect(state().settings.maxRedirects).toBe(7)
})

test('a read that comes late replaces nothing that was saved since', async () => {
  const host = fakeHost({ maxRedirects: 3 })
  const state = await start()
  let answer = (_: unknown) => {}
  host.read.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const late = state().load()
  await vi.waitFor(() => expect(host.read).toHaveBeenCalledTimes(2))
  await state().save({ ...defaultSettings, maxRedirects: 9 })
  answer({ success: true, config: { maxRedirects: 3 } })
  await late
  expect(state().settings.maxRedirects).toBe(9)
})

test('a refused save says why and leaves the settings as they were', async () => {
  const host = fakeHost(null)
  const state = await start()
  host.write.mockResolvedValueOnce({ success: false, error: 'The disk is full.' })
  await expect(state().save({ ...defaultSettings, maxRedirects: 7 })).rejects.toThrow('The disk is full.')
  expect(state().settings).toEqual(defaultSettings)
  await state().save({ ...defaultSettings, maxRedirects: 8 })
  expect(state().settings.maxRedirects).toBe(8)
})

test('settings that could not be read are never overwritten by defaults', async () => {
  const host = fakeHost({ proxy: { mode: 'custom', url: 'http://proxy:8080' }, maxRedirects: 3 })
  host.read.mockResolvedValue({ success: false, error: 'locked' })
  const state = await start()
  const change = { ...state().settings, strictSSL: false }
  await expect(state().save(change)).rejects.toThrow(/could not be read/)
  expect(host.write).not.toHaveBeenCalled()

  host.read.mockResolvedValue({ success: true, config: host.config })
  await state().save(change)
  const merged = { strictSSL: false, maxRedirects: 3, proxy: { mode: 'custom', url: 'http://proxy:8080' } }
  expect(host.config).toMatchObject(merged)
  expect(state().settings).toMatchObject(merged)
})

test('a browser tab keeps the record without its secrets', async () => {
  const state = await start()
  const proxy = { ...defaultSettings.proxy, username: 'ann', password: 'hidden' }
  const certificate = { id: 'c', host: 'a.example', port: '', certPath: '', keyPath: '', pfxPath: '/a.pfx' }
  const tls = { ...defaultSettings.tls, clientCertificates: [{ ...certificate, passphrase: 'hidden' }] }
  await state().save({ ...defaultSettings, proxy, tls })
  expect(state().settings).toMatchObject({ proxy, tls })
  expect(localStorage.getItem('korrindal.app.settings.v1')).not.toContain('hidden')
  expect((await start())().settings.proxy).toEqual({ ...proxy, password: '' })
})

test('a full browser storage is told to the workspace', async () => {
  const state = await start()
  const warn = vi.fn()
  window.addEventListener('workspace-persistence-error', warn, { once: true })
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  await state().save({ ...defaultSettings, maxRedirects: 7 })
  full.mockRestore()
  expect(state()).toMatchObject({ saveError: true, settings: { maxRedirects: 7 } })
  expect(warn).toHaveBeenCalled()
})
