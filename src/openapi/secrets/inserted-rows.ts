import { isSecretValue, mayNameSecret } from '../../base/secret-name'
import { isOpen } from './open-value'
import type { StandIn } from './stand-in'

const insert =
  /\binsert\s{1,9}into\s{1,9}[^\s()]{1,200}\s{0,9}\(([^()]{1,5000})\)\s{0,9}values\s{0,9}(?=\()/gi
const cell = /(\s*N?'(?:[^'\\]|\\.|'')*'\s*|[^,()']*(?:\((?:[^()]|\([^()]*\))*\)[^,()']*)?)([,)])/y
const nextRow = /\s*,\s*\(|\s*\(/y

/** SQL that adds rows: their columns are named once, before them all. */
export function publicRows(text: string, standIn: StandIn): string {
  let open = ''
  let from = 0
  for (const { index, 0: head, 1: columns } of text.matchAll(insert)) {
    const names = columns!.split(',').map((column) => column.replace(/[^\w.-]/g, ''))
    if (index < from || !names.some(mayNameSecret)) continue
    for (let at = index + head.length; ; ) {
      nextRow.lastIndex = at
      if (!nextRow.test(text)) break
      at = nextRow.lastIndex
      for (let column = 0; ; column++) {
        cell.lastIndex = at
        const [whole, value, end] = cell.exec(text) ?? []
        if (!whole) break
        const literal = /^\s*N?'(.*)'\s*$/s.exec(value!)?.[1] ?? /^\s*\w+\('([^']*)'/.exec(value!)?.[1]
        if (literal && isSecretValue(names[column] ?? '', literal) && !isOpen(literal)) {
          const start = at + whole.indexOf("'") + 1
          open += text.slice(from, start) + standIn(literal)
          from = start + literal.length
        }
        at = cell.lastIndex
        if (end === ')') break
      }
    }
  }
  return open + text.slice(from)
}
