// JSON Pointer, RFC 6901.

export const pointerTo = (keys: readonly string[]): string =>
  keys.map((key) => `/${key.replaceAll('~', '~0').replaceAll('/', '~1')}`).join('')

export const pointerKeys = (pointer: string): string[] =>
  pointer
    .split('/')
    .slice(1)
    .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'))

/** What an address's fragment (the text after "#") points to, its percent-encoding undone. */
export function fragmentKeys(fragment: string): string[] {
  try {
    return pointerKeys(decodeURIComponent(fragment))
  } catch {
    return pointerKeys(fragment)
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
