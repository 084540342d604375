/*
 * Lets scripts use Web Crypto, though the work is done on the other side of the door. A call is
 * packed into JSON and asked under a new id, and its promise waits in a map until `hearCrypto`
 * gets the answer with that id. Keys stay texts in a weak map, and scripts hold only empty objects
 * that stand for them.
 */
import { bytesOf, viewOf } from '../bytes'
import { type CryptoAnswer, type CryptoQuestion, cryptoMethods } from '../door'
import { type KeyText, pack, unpack } from '../packed'
import { ask, errorOf } from './ask'
import { DOMException } from './dom-exception'

const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
let lastId = 0

export function hearCrypto(text: string): void {
  const answer = JSON.parse(text) as CryptoAnswer
  const asked = waiting.get(answer.id)
  // Removed before it is settled, so an id is answered once; an answer that nobody waits for is
  // dropped.
  waiting.delete(answer.id)
  if ('value' in answer) asked?.resolve(unpack(answer.value, keyOf))
  else asked?.reject(errorOf(answer.failure))
}

const question =
  (method: string) =>
  (...args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      const id = ++lastId
      // If packing or asking throws, the promise is rejected and nothing is left in `waiting`.
      // Registering afterwards is early enough, since the answer comes in a later call and not
      // within this one.
      ask(
        'crypto',
        JSON.stringify({
          id,
          method,
          args: args.map((value) => pack(value, keyText)),
        } satisfies CryptoQuestion),
      )
      waiting.set(id, { resolve, reject })
    })

/**
 * A `CryptoKey` that a script makes itself has no entry here, so its getters give undefined.
 */
const known = new WeakMap<object, KeyText>()
const keyText = (value: object) => known.get(value)

export class CryptoKey {
  get type(): string | undefined {
    return keyText(this)?.type
  }
  get extractable(): boolean | undefined {
    return keyText(this)?.extractable
  }
  get algorithm(): unknown {
    const key = keyText(this)
    return key && unpack(key.algorithm, keyOf)
  }
  get usages(): string[] | undefined {
    return keyText(this)?.usages
  }
}

function keyOf(text: KeyText): CryptoKey {
  const key = new CryptoKey()
  known.set(key, text)
  return key
}

export class SubtleCrypto {}
for (const name of cryptoMethods)
  Object.defineProperty(SubtleCrypto.prototype, name, {
    value: question(name),
    configurable: true,
    writable: true,
  })

export class Crypto {
  readonly subtle = new SubtleCrypto()

  getRandomValues<T extends ArrayBufferView>(target: T): T {
    if (target.byteLength > 65_536)
      throw new DOMException('The requested length exceeds 65,536 bytes', 'QuotaExceededError')
    // Counted in bytes, not elements: a `Uint32Array` of 4 asks for 16.
    viewOf(target).set(bytesOf(ask('random', String(target.byteLength))))
    return target
  }

  randomUUID(): string {
    const bytes = this.getRandomValues(new Uint8Array(16))
    // The upper four bits become 4, the version, and in byte 8 the upper two become 10, the
    // variant: 0xff turns into 0x4f here and into 0xbf there.
    bytes[6] = (bytes[6]! & 0x0f) | 0x40
    bytes[8] = (bytes[8]! & 0x3f) | 0x80
    const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
    return digits.replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, '$1-$2-$3-$4-$5')
  }
}
