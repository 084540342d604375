import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'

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
