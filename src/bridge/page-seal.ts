import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { base64 } from '../base/base64'

// What a page keeps lies in the browser, open to whoever serves the next page at the same address, and on its disk. So
// all of it is sealed with a key that only the host hands out, and that the page never writes down. Storage is read and
// written at once, even while a page goes, which rules out the browser's own ciphers: those answer later.

export interface PageSeal {
  seal(text: string): Uint8Array
  /** Undefined for what was sealed with another key. */
  unseal(sealed: Uint8Array): string | undefined
}

const nonceLength = 24

export function sealWith(key: Uint8Array): PageSeal {
  return {
    seal(text) {
      const nonce = crypto.getRandomValues(new Uint8Array(nonceLength))
      const body = xchacha20poly1305(key, nonce).encrypt(new TextEncoder().encode(text))
      const sealed = new Uint8Array(nonceLength + body.length)
      sealed.set(nonce)
      sealed.set(body, nonceLength)
      return sealed
    },
    unseal(sealed) {
      try {
        const cipher = xchacha20poly1305(key, sealed.subarray(0, nonceLength))
        return new TextDecoder('utf-8', { ignoreBOM: true }).decode(
          cipher.decrypt(sealed.subarray(nonceLength)),
        )
      } catch {
        return undefined
      }
    },
  }
}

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
    const text = seal?.unseal(Uint8Array.from(atob(value.slice(mark.length)), (sign) => sign.charCodeAt(0)))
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
