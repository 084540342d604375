/*
 * Runs a Web Crypto call that arrives as JSON text and answers in JSON too, with the value or the
 * error's name and message; keys stay here, and only a description with an id goes out.
 */
import { webcrypto } from 'node:crypto'
import { isCryptoKey } from 'node:util/types'
import { type CryptoAnswer, type CryptoQuestion, cryptoMethods } from './door'
import { type KeyText, pack, unpack } from './packed'

const keys: webcrypto.CryptoKey[] = []

/** Asks Node's own cryptography. Never fails. */
export async function answerCrypto(text: string): Promise<string> {
  const { id, method, args } = JSON.parse(text) as CryptoQuestion
  try {
    // Without this check a name like 'constructor' would reach other members of `subtle`.
    if (!cryptoMethods.includes(method)) throw new TypeError(`${method} is not a function`)
    const { subtle } = webcrypto as unknown as {
      subtle: Record<string, (...args: unknown[]) => Promise<unknown>>
    }
    const value = pack(
      await subtle[method]!(...args.map((arg) => unpack(arg, ({ id }) => keys[id]))),
      keyText,
    )
    return JSON.stringify({ id, value } satisfies CryptoAnswer)
  } catch (error) {
    const { name, message } = error as Error
    return JSON.stringify({ id, failure: { name, message } } satisfies CryptoAnswer)
  }
}

function keyText(value: object): KeyText | undefined {
  if (!isCryptoKey(value)) return
  const { type, extractable, algorithm, usages } = value
  // `push` returns the new length, so the first key gets id 0.
  return { id: keys.push(value) - 1, type, extractable, algorithm: pack(algorithm, keyText), usages }
}
