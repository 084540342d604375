/*
 * Composes the text that tells the assistant about a live database: one block for each table,
 * joined under an introduction. A block lists columns and then sample rows, whose values are first
 * reduced to shapes, so that letters and digits are masked while length and punctuation show.
 */
import { cutOff } from '../../base/clipped'
import type { DatabaseProfile, LiveRow } from '../../bridge/services/database'
import { type LiveColumn, type LiveTableName, qualifiedTableName } from '../core/live/live-table'

/**
 * Further columns are left out of the description without a note.
 */
const mostColumns = 40
export const mostContextRows = 5
const longestShape = 30

/** What the assistant is told about the tables of a live database. */
export const liveContextText = (
  dialect: DatabaseProfile['dialect'] | '',
  name: string,
  blocks: readonly string[],
): string =>
  [
    `LIVE DATABASE CONTEXT (read-only evidence from the connected ${dialect} database "${name}"). Use real column names, types and shapes of values when generating test data or scenarios. Never invent tables or columns that are not listed.`,
    ...blocks,
  ].join('\n\n')

/**
 * The defaults take in tables whose columns or rows could not be read; such a block may be no more
 * than the name.
 */
export function liveContextBlock(
  table: LiveTableName,
  columns: readonly LiveColumn[] = [],
  rows: readonly LiveRow[] = [],
): string {
  const name = qualifiedTableName(table)
  const described = columns.slice(0, mostColumns).map(describeColumn).join(', ')
  const lines = [described ? `Table ${name} (columns: ${described})` : `Table ${name}`]
  if (rows[0]) {
    // The first row decides the headings. A key that a later row lacks shows as NULL.
    const keys = Object.keys(rows[0])
    const values = rows.slice(0, mostContextRows).map((row) => keys.map((key) => shapeOf(row[key])))
    lines.push(
      `Shapes of sample rows (up to ${mostContextRows}; "a" stands for any letter, "9" for any digit):`,
      ...[keys, ...values].map((cells) => `  ${cells.join(' | ')}`),
    )
  }
  return lines.join('\n')
}

const describeColumn = ({ name, dataType, isPrimaryKey, nullable }: LiveColumn): string =>
  `${name} ${dataType || 'unknown'}${isPrimaryKey ? ' PK' : ''}${nullable === false ? ' NOT NULL' : ''}`

/** What a value looks like, without what it says: the rows are the user's own. */
function shapeOf(value: LiveRow[string] = null): string {
  if (value === null) return 'NULL'
  // 'Zoe-42' becomes 'Aaa-99'. Signs and spaces stay as they are.
  const shape = String(value)
    .replace(/\p{Lu}/gu, 'A')
    // Many scripts have no capitals, or write vowels as marks.
    .replace(/[\p{Ll}\p{Lt}\p{Lm}\p{Lo}\p{M}]/gu, 'a')
    .replace(/\p{N}/gu, '9')
  return cutOff(shape, longestShape)
}
