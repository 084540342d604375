// JSON Pointer, RFC 6901.

export const pointerTo = (keys: readonly string[]): string => keys.map((key) => `/${escaped(key)}`).join('')

/** Few keys need it. */
const escaped = (key: string): string =>
  /[~/]/.test(key) ? key.replaceAll('~', '~0').replaceAll('/', '~1') : key

const segmentsOf = (pointer: string): string[] => pointer.split('/').slice(1)
const unescaped = (segment: string): string =>
  // A large document has tens of thousands of references, and few of them need it.
  segment.includes('~') ? segment.replaceAll('~1', '/').replaceAll('~0', '~') : segment

export const pointerKeys = (pointer: string): string[] => segmentsOf(pointer).map(unescaped)

/** What an address's fragment (the text after "#") points to. "%2Fpets" is one key, as whoever wrote it meant. */
export const fragmentKeys = (fragment: string): string[] =>
  segmentsOf(fragment).map((segment) => unescaped(percentDecoded(segment) ?? segment))

/** Undefined where a "%" is no part of an encoding. */
export function percentDecoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

/** The value at the end of the keys; undefined where a key is missing. */
export function valueAt(root: unknown, keys: readonly string[]): unknown {
  let value = root
  for (const key of keys) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, key)) return undefined
    value = (value as Record<string, unknown>)[key]
  }
  return value
}

/** The fragment of an address that points to the keys. */
export const fragmentTo = (keys: readonly string[]): string =>
  encodeURI(pointerTo(keys)).replaceAll('#', '%23')
