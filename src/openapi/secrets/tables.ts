import { isPasswordName, isSecretValue } from '../../base/secret-name'
import { isOpen } from './open-value'
import type { StandIn } from './stand-in'

const isSeparator = (line = ''): boolean => line.includes('--') && /^[\s:|-]+$/.test(line)
const valueColumn = /\b(?:credential|default|example|value)s?\b/i
const otherColumn = /comment|descri|format|kind|location|mean|note|purpose|required|rule|type|where|\bin\b/i
/** A "token" may stand in a header, which a row tells of it. */
const isSetting = (name: string): boolean => isPasswordName(name) || /^[A-Z\d]+(?:_[A-Z\d]+)+$/.test(name)

const longest = 200

interface Cell {
  at: number
  text: string
}

/**
 * Tables for people: `| password | … |`, and a column that is called so. What else a row says of a password is its type,
 * or a sentence.
 */
export function publicTables(text: string, standIn: StandIn): string {
  if (!text.includes('|')) return text
  const lines = text.split('\n')
  let head: string[] | undefined
  for (const [at, line] of lines.entries()) {
    const isRow =
      /^[\s*/#>]*\|.*\|\s*$/.test(line) || (line.includes('|') && (head || isSeparator(lines[at + 1])))
    if (!isRow) {
      head = undefined
      continue
    }
    const cells = cellsOf(line)
    const isFirst = !head
    head ??= cells.map((cell) => cell.text)
    if (isSeparator(line) || (isFirst && isSeparator(lines[at + 1]))) continue
    const name = cells[0]!.text
    const secret = cells.filter(({ text: value }, column) => {
      const title = head![column] ?? ''
      if (column === 0 || !/^(?!\w+\(\d*\)$)\S{3,}$/.test(value) || isOpen(value)) return false
      const isValue = isFirst || cells.length === 2 ? !otherColumn.test(title) : valueColumn.test(title)
      return (
        (isValue && isSetting(name) && isSecretValue(name, value)) ||
        (!isFirst && isPasswordName(title) && isSecretValue(title, value))
      )
    })
    lines[at] = secret.reduceRight(
      (left, { at: start, text: value }) =>
        left.slice(0, start) + standIn(value) + left.slice(start + value.length),
      line,
    )
  }
  return lines.join('\n')
}

/** Without the marks that make a text bold, or code. */
function cellsOf(line: string): Cell[] {
  const cells: Cell[] = []
  const from = line.search(/[^\s*/#>]/)
  let at = line[from] === '|' ? from + 1 : from
  for (const part of line
    .slice(at)
    .replace(/\|\s*$/, '')
    .split('|')) {
    const text = part.length > longest ? '' : part.replace(/^[\s*_`]+|[\s*_`]+$/g, '')
    cells.push({ at: at + part.indexOf(text), text })
    at += part.length + 1
  }
  return cells
}
