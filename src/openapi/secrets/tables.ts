import { isPasswordName, isSecretValue } from '../../base/secret-name'
import { isOpen } from './open-value'
import type { StandIn } from './stand-in'

/** Rows that end as they begin, or others below a head that is underlined. */
const table =
  /^(?:[ \t*/#>]*\|.*\|[ \t\r]*(?:\n|$))+|^[^\n|]*\|.*\n(?=.*--)[ \t\r:|-]+\n(?:[^\n|]*\|.*(?:\n|$))+/gm
const underline = /^(?=.*--)[\s:|-]+$/
const valueColumn = /\b(?:credential|default|example|value)s?\b/i
const otherColumn = /comment|descri|format|kind|location|mean|note|purpose|required|rule|type|where|\bin\b/i
/** A "token" may stand in a header, which a row tells of it. */
const isSetting = (name: string): boolean => isPasswordName(name) || /^[A-Z\d]+(?:_[A-Z\d]+)+$/.test(name)

/**
 * Tables for people: `| password | … |`, and a column that is called so. What else a row says of a password is its type,
 * or a sentence.
 */
export const publicTables = (text: string, standIn: StandIn): string =>
  text.replace(table, (all) => {
    const rows = all.split('\n')
    const titles = cellsOf(rows[0]!).map(wordsOf)
    const hasHead = underline.test(rows[1] ?? '')
    return rows
      .map((row, at) =>
        (at === 0 && hasHead) || underline.test(row) ? row : publicRow(row, at === 0 ? [] : titles, standIn),
      )
      .join('\n')
  })

const cellsOf = (row: string): string[] => row.replace(/^[ \t*/#>]*\|/, '').split('|')

/** Without the marks that make a text bold, or code. */
const wordsOf = (cell: string): string => cell.replace(/^[\s*_`]+|[\s*_`]+$/g, '')

function publicRow(row: string, titles: string[], standIn: StandIn): string {
  const cells = cellsOf(row)
  const name = wordsOf(cells[0]!)
  const isPair = titles.length === 0 || cells.length === (/\|\s*$/.test(row) ? 3 : 2)
  const shown = cells.map((cell, column) => {
    const value = wordsOf(cell)
    const title = titles[column] ?? ''
    if (column === 0 || !/^(?!\w+\(\d*\)$)\S{3,200}$/.test(value) || isOpen(value)) return cell
    const isValue = isPair ? !otherColumn.test(title) : valueColumn.test(title)
    return (isValue && isSetting(name) && isSecretValue(name, value)) ||
      (isPasswordName(title) && isSecretValue(title, value))
      ? cell.replace(value, () => standIn(value))
      : cell
  })
  return row.slice(0, row.length - cells.join('|').length) + shown.join('|')
}
