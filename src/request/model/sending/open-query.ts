import { hasBraces } from '../../../base/names-in-braces'
import { isSameQueryValue, queryOf } from './query-rows'

/** Stands for a pair while the rest of the address is filled in; nobody types it. */
const mark = '\ue000'

/**
 * An address without the pairs of its query that name variables and say what their rows say: the host fills them in once
 * the scripts have run, and they keep their places.
 *
 * @param query the values of the rows
 */
export function withoutOpenPairs(address: string, query: Record<string, unknown>) {
  const pairs: string[] = []
  const typed = queryOf(address)
  const [, start = '', written = '', end = ''] = /^([^?#]*\??)([^#]*)(.*)$/s.exec(address)!
  const left = written.split('&').map((pair) => {
    const [name = ''] = queryOf(`?${pair}`).keys()
    const isOpen = hasBraces(pair) && isAscii(pair) && isSameQueryValue(query[name], typed.get(name))
    return isOpen ? mark + (pairs.push(pair) - 1) : pair
  })
  return {
    url: start + left.join('&') + end,
    restore: (filled: string) =>
      filled.replace(new RegExp(`${mark}(\\d+)`, 'g'), (_, index: string) => pairs[Number(index)]!),
  }
}

/** The name of a variable would not outlive the encoding of others. */
const isAscii = (text: string): boolean => !/[^\x21-\x7e]/.test(text)
