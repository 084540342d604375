import { createCipheriv, createDecipheriv, createHash, createHmac, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { errorText } from '../base/error-text'
import { isRecord, isText } from '../base/record'
import { tryJson } from '../base/try-json'
import { readIfThere } from './read-if-there'
import { writeWhole } from './write-whole'

/** Encrypts what must not lie on the disk in the clear. */
export interface Vault {
  /** The system's key store guards the key; else it lies in a file that only the user can read. */
  isInKeyStore: boolean
  /** A key for another purpose, always the same. */
  keyFor(purpose: string): Buffer
  seal(text: string): string
  /** Throws when the text was sealed with another key or has been changed. */
  unseal(sealed: string): string
}

const opened = new Map<string, Promise<Vault>>()

/** The one vault of a data folder. What failed to open is tried again: a locked key store may be unlocked. */
export function openVault(folder: string): Promise<Vault> {
  let vault = opened.get(folder)
  if (!vault) {
    vault = unlock(folder)
    opened.set(folder, vault)
    vault.catch(() => opened.delete(folder))
  }
  return vault
}

/**
 * The key lies in the system's key store, else in a file that only the user can read. Which of the two is settled
 * once and written down: a key store that is locked today must not be taken for one without a key.
 */
async function unlock(folder: string): Promise<Vault> {
  const account = createHash('sha256').update(folder).digest('hex').slice(0, 16)
  const stored = await readPlace(folder)
  if (stored === null) {
    const key = randomBytes(32)
    const isInKeyStore = await keepInKeyStore(account, key)
    await keepPlace(folder, isInKeyStore ? { keyStore: account } : { key: key.toString('base64') })
    return vaultWith(key, isInKeyStore)
  }
  const { key, keyStore } = stored
  const text = key ?? (keyStore && (await readKeyStore(keyStore)))
  if (!text) throw new Error("The system's key store is locked or has lost Korrindal's key.")
  return vaultWith(Buffer.from(text, 'base64'), key === undefined)
}

/** Where the key is: here, or in the system's key store under this name. */
type KeyPlace = { key: string; keyStore?: undefined } | { keyStore: string; key?: undefined }

/** All that is sealed is lost with these few letters, so they are there twice. */
const placesIn = (folder: string) => ['key.json', 'key-copy.json'].map((name) => join(folder, name))

const keepPlace = async (folder: string, place: KeyPlace) => {
  for (const path of placesIn(folder)) await writeWhole(path, JSON.stringify(place))
}

/** Null for a folder that never had a key. */
async function readPlace(folder: string): Promise<KeyPlace | null> {
  const texts = await Promise.all(placesIn(folder).map(readIfThere))
  const places = texts.map((text) => tryJson(text ?? '')).filter(isKeyPlace)
  const [place] = places
  if (place && places.length < texts.length)
    // Nobody needs the other one today.
    await keepPlace(folder, place).catch((error) => console.error('[vault]', errorText(error)))
  if (!place && texts.some((text) => text !== null)) throw new DamagedKey(placesIn(folder)[0]!)
  return place ?? null
}

const isKeyPlace = (value: unknown): value is KeyPlace =>
  isRecord(value) &&
  (isText(value.keyStore) || (isText(value.key) && Buffer.from(value.key, 'base64').length === 32))

/** Only a copy from elsewhere helps: another key would open nothing. */
export class DamagedKey extends Error {
  constructor(path: string) {
    super(`Korrindal's key can't be read: ${path} is damaged. Put it back from a backup.`)
  }
}

/**
 * Loaded when it is asked for: on a fresh Windows its native module lacks a library. Never waited for on our thread:
 * the system may first ask its user.
 */
async function keyStoreEntry(account: string) {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  return new AsyncEntry('korrindal', account)
}

async function readKeyStore(account: string): Promise<string | null | undefined> {
  try {
    return await (await keyStoreEntry(account)).getPassword()
  } catch (error) {
    throw new Error(
      `The system's key store, which holds Korrindal's key, does not answer: ${errorText(error)}`,
    )
  }
}

async function keepInKeyStore(account: string, key: Buffer): Promise<boolean> {
  // The key store belongs to a person's desktop session; without one it may ask where nobody can answer.
  if (process.platform === 'linux' && !process.env.DBUS_SESSION_BUS_ADDRESS) return false
  try {
    const entry = await keyStoreEntry(account)
    await entry.setPassword(key.toString('base64'))
    return (await entry.getPassword()) === key.toString('base64')
  } catch {
    return false
  }
}

function vaultWith(key: Buffer, isInKeyStore: boolean): Vault {
  return {
    isInKeyStore,
    keyFor: (purpose) => createHmac('sha256', key).update(purpose).digest(),
    seal(text) {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return `v1.${Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64')}`
    },
    unseal(sealed) {
      if (!sealed.startsWith('v1.')) throw new Error('This is no sealed text.')
      const bytes = Buffer.from(sealed.slice(3), 'base64')
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
      decipher.setAuthTag(bytes.subarray(12, 28))
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8')
    },
  }
}
