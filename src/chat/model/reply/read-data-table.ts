import { cutOff, startOf } from '../../../base/clipped'
import { isFilled, isRecord, type JsonObject } from '../../../base/record'
import type { DataTableCard, TableCell } from '../cards'
import { type ReadRef, readRef } from './read-action-button'

type Column = DataTableCard['columns'][number]

const mostColumns = 50
const mostRows = 1000
const longestCell = 2000

/** Sample data as a model wrote it; nothing where it is no flat table. */
export function readDataTable(
  { columns: given, rows: lines, ref, title, caption }: JsonObject,
  refOf: ReadRef = readRef,
) {
  if (!Array.isArray(given) || !Array.isArray(lines) || lines.length > mostRows) return undefined
  const columns = readColumns(given)
  if (columns.length === 0 || columns.length > mostColumns) return undefined

  const rows: TableCell[][] = []
  for (const line of lines) {
    if (!isRecord(line)) continue
    rows.push(columns.map(({ key }) => readCell(Object.hasOwn(line, key) ? line[key] : undefined)))
  }
  const shownRef = isFilled(ref) ? refOf(ref) : ''
  if (rows.length === 0 || shownRef === undefined) return undefined
  return {
    type: 'data-table',
    ...(isFilled(title) && { title: startOf(title.trim(), 200) }),
    ...(shownRef && { ref: shownRef }),
    columns,
    rows,
    ...(isFilled(caption) && { caption: startOf(caption.trim(), 300) }),
  } satisfies DataTableCard
}

function readColumns(given: unknown[]): Column[] {
  const columns = new Map<string, Column>()
  for (const column of given) {
    if (!isRecord(column) || !isFilled(column.key)) continue
    const key = column.key.trim()
    if (key.length > 100 || columns.has(key)) continue
    const label = shortWord(column.label, 100)
    const type = shortWord(column.type, 40)
    columns.set(key, { key, ...(label && { label }), ...(type && { type }) })
  }
  return [...columns.values()]
}

const shortWord = (value: unknown, longest: number): string | undefined =>
  isFilled(value) && value.trim().length <= longest ? value.trim() : undefined

function readCell(value: unknown): TableCell {
  if (value === null || typeof value === 'boolean') return value
  // JSON has numbers that are too large to be one here.
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (Array.isArray(value) && value.every((item) => typeof item !== 'object')) {
    return cutOff(value.join(', '), longestCell)
  }
  if (typeof value === 'object') return cutOff(JSON.stringify(value), longestCell)
  return typeof value === 'string' ? cutOff(value, longestCell) : ''
}
