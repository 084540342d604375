import { isRecord } from '../../base/record'
import { exactJson } from '../exact-json'

/** Values as a text that has one on each line. */
export const jsonLines = (values: readonly unknown[], mediaType: string, document: unknown): string =>
  values
    .map((value) => (isRecord(document) ? exactJson(value, document) : JSON.stringify(value)))
    // RFC 7464 begins each with a sign that no JSON holds.
    .map((json) => `${/json-seq/i.test(mediaType) ? '\u001e' : ''}${json}\n`)
    .join('')
