/** As `navigator.platform` has it: the files of these don't tell upper from lower case. */
const ignoresCase = /mac|win|iphone|ipad/i

/** A path, or the "file://" address of one, as it can be compared with others. */
export function normalizeDocumentPath(path = '', platform = globalThis.navigator?.platform ?? ''): string {
  const plain = pathOf(path.trim()).replaceAll('\\', '/').replace(/\/+$/, '')
  return ignoresCase.test(platform) ? plain.toLowerCase() : plain
}

function pathOf(path: string): string {
  if (!/^file:\/\//i.test(path)) return path
  try {
    // "/C:/specs" is a path on the web only.
    return decodeURIComponent(new URL(path).pathname).replace(/^\/(?=[a-z]:)/i, '')
  } catch {
    return path.slice(7)
  }
}

/** Whether two texts name one file; never where one is unknown. */
export function isSameDocument(path: string | undefined, other: string | undefined): boolean {
  const wanted = normalizeDocumentPath(path)
  return wanted !== '' && wanted === normalizeDocumentPath(other)
}
