import { base64 } from '../base/base64'

/**
 * A browser that was let in once stays in after the host has started anew: it has a key that it can sign with, but that
 * no page can read, not even one that another program serves at our port.
 */

const signing = { name: 'ECDSA', hash: 'SHA-256' }
const storeName = 'keys'
const keyName = 'entrance'

/** Makes a key for this browser, unless it has one, and tells the host how to know it. */
export async function keepEntrance(authorization: string): Promise<void> {
  try {
    let pair = await inStore<CryptoKeyPair | undefined>('readonly', (keys) => keys.get(keyName))
    if (!pair) {
      pair = await crypto.subtle.generateKey({ name: 'ECDSA', namedCurve: 'P-256' }, false, ['sign'])
      await inStore('readwrite', (keys) => keys.put(pair, keyName))
    }
    await fetch('/known-browser', { method: 'POST', headers: { authorization }, body: await nameOf(pair) })
  } catch (error) {
    console.error('[session] this browser will need a new link after a restart:', error)
  }
}

/** A key as a link has one, from a host that knows this browser. */
export async function keyForKnownBrowser(): Promise<string | undefined> {
  try {
    const pair = await inStore<CryptoKeyPair | undefined>('readonly', (keys) => keys.get(keyName))
    if (!pair) return undefined
    const question = await (await fetch('/known-browser')).text()
    const answer = await crypto.subtle.sign(signing, pair.privateKey, new TextEncoder().encode(question))
    const body = [question, await nameOf(pair), base64(new Uint8Array(answer))].join(' ')
    const response = await fetch('/known-browser', { method: 'POST', body })
    return response.ok ? await response.text() : undefined
  } catch {
    return undefined
  }
}

const nameOf = async ({ publicKey }: CryptoKeyPair) =>
  base64(new Uint8Array(await crypto.subtle.exportKey('spki', publicKey)))

/** Does one thing with what this browser keeps for that. */
function inStore<Result>(
  mode: IDBTransactionMode,
  work: (keys: IDBObjectStore) => IDBRequest,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open('korrindal.entrance', 1)
    opening.onupgradeneeded = () => opening.result.createObjectStore(storeName)
    opening.onerror = () => reject(opening.error)
    opening.onsuccess = () => {
      const database = opening.result
      const transaction = database.transaction(storeName, mode)
      const request = work(transaction.objectStore(storeName))
      transaction.oncomplete = () => resolve(request.result)
      transaction.onabort = () => reject(transaction.error)
      database.close()
    }
  })
}
