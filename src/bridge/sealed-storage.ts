import { base64, bytesOf } from '../base/base64'
import type { PageSeal } from './page-seal'

const mark = 'sealed:'

/**
 * Local storage as its users know it, whose values are sealed. Without a seal it neither tells nor takes anything.
 *
 * @param openKey what a page needs before it has the key
 */
export function sealedStorage(storage: Storage, seal: PageSeal | undefined, openKey: string): Storage {
  function read(key: string): string | null {
    const value = storage.getItem(key)
    if (key === openKey || !value?.startsWith(mark)) return seal || key === openKey ? value : null
    const text = seal?.unseal(bytesOf(value.slice(mark.length)))
    return text ?? null
  }
  const own = new Set<string>()
  /** Another data folder may share this browser. */
  function keepForeign(key: string): void {
    const value = own.has(key) ? null : storage.getItem(key)
    own.add(key)
    if (value !== null && read(key) === null) storage.setItem(`${key}.unreadable`, value)
  }
  function write(key: string, value: string): void {
    if (key === openKey) storage.setItem(key, value)
    else if (seal) {
      keepForeign(key)
      storage.setItem(key, mark + base64(seal.seal(String(value))))
    }
  }
  const members: Partial<Storage> = {
    getItem: (key) => read(String(key)),
    setItem: (key, value) => write(String(key), value),
    removeItem: (key) => storage.removeItem(key),
    clear: () => storage.clear(),
    key: (index) => storage.key(index),
  }
  return new Proxy(storage, {
    get: (_, name) =>
      members[name as string] ?? (name === 'length' ? storage.length : (read(String(name)) ?? undefined)),
    set(_, name, value) {
      write(String(name), value)
      return true
    },
  })
}
