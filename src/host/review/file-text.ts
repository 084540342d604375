import { isUtf8 } from 'node:buffer'

/** No person writes a source file of that size. */
export const largestText = 4_000_000

/** How far git looks, too. */
const lookedAt = 8000

/** The text of a file; undefined when it holds something else. */
export function textIn(data: Buffer): string | undefined {
  if (data.length > largestText || data.subarray(0, lookedAt).includes(0)) return undefined
  return data.toString(isUtf8(data) ? 'utf8' : 'latin1')
}

const tests =
  /(?:^|\/)(?:tests?|__tests__|specs?|e2e)\/|[._-](?:test|spec)s?\.\w+$|(?:^|\/)(?:test_[^/]*\.py|conftest\.py)$|[a-z\d](?:Tests?|Spec|IT)\.(?:java|kt|cs|php|scala|swift)$/

export const isTestFile = (path: string): boolean => tests.test(path)
