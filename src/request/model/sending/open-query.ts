import { hasBraces, onlyNameInBraces } from '../../../base/names-in-braces'
import { isSameQueryValue, queryOf } from './query-rows'

/** Stands for a pair while the rest of the address is filled in; nobody types it. */
const mark = '\ue000'

/**
 * An address without the pairs of its query that name variables, unless a row says otherwise: the host fills them in once
 * the scripts have run, and they keep their places.
 *
 * @param query the values of the rows; absent where nobody fills in the rest later
 */
export function withoutOpenPairs(address: string, query?: Record<string, unknown>) {
  const pairs: string[] = []
  const typed = queryOf(address)
  const [, start = '', written = '', end = ''] = /^([^?#]*\??)([^#]*)(.*)$/s.exec(address)!
  const left = written.split('&').map((pair) => {
    const [name = ''] = queryOf(`?${pair}`).keys()
    const row = query?.[name]
    // A variable alone may hold several pairs, which are no value to be encoded.
    const isLeft = row === undefined ? !onlyNameInBraces(pair) : isSameQueryValue(row, typed.get(name))
    const isOpen = query && hasBraces(pair) && isAscii(pair) && isLeft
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
