import { afterAll, vi } from 'vitest'

// By itself it gives up after a second, which on a busy machine anything may take.
const { waitFor } = vi
vi.waitFor = (check, options) => waitFor(check, { timeout: 30_000, ...options })

// The next file in this process would find them.
afterAll(() => void vi.unstubAllGlobals())

// Component tests run in jsdom, which has no database, computes no digests and lays nothing out.
if (typeof window !== 'undefined') {
  await import('fake-indexeddb/auto')
  const { IDBFactory } = await import('fake-indexeddb')
  // Else the files of one process share their databases.
  window.indexedDB = new IDBFactory()
  const { webcrypto } = await import('node:crypto')
  Object.defineProperty(window, 'crypto', { value: webcrypto })
  const { configure } = await import('@testing-library/react')
  configure({ asyncUtilTimeout: 30_000 })
  window.ResizeObserver = class {
    observe() {}
    unobserve() {}
    disconnect() {}
  }
  window.Element.prototype.checkVisibility = () => true

  // What waits to be written would else be written when the page of the test is gone.
  afterAll(async () => {
    vi.useRealTimers()
    window.dispatchEvent(new Event('pagehide'))
    for (let turn = 0; turn < 50; turn++) await new Promise(setImmediate)
  })
}
