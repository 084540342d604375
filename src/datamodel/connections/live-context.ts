import { cutOff } from '../../base/clipped'
import { textOf } from '../../base/record'
import { isSecretValue, mayNameSecret } from '../../base/secret-name'
import type { DatabaseProfile, LiveRow } from '../../bridge/services/database'
import { publicValue } from '../../openapi/secrets/value'
import { isFoundElsewhere } from '../../openapi/secrets/without-secrets'
import { type LiveColumn, type LiveTableName, qualifiedTableName } from '../core/live/live-table'

const mostColumns = 40
export const mostContextRows = 5
const longestCell = 60

/** What the assistant is told about the tables of a live database. */
export const liveContextText = (
  dialect: DatabaseProfile['dialect'] | '',
  name: string,
  blocks: readonly string[],
): string =>
  [
    `LIVE DATABASE CONTEXT (read-only evidence from the connected ${dialect} database "${name}"). Use real column names, types and sample values when generating test data or scenarios. Never invent tables or columns that are not listed.`,
    ...blocks,
  ].join('\n\n')

export function liveContextBlock(
  table: LiveTableName,
  columns: readonly LiveColumn[] = [],
  rows: readonly LiveRow[] = [],
): string {
  const name = qualifiedTableName(table)
  const described = columns.slice(0, mostColumns).map(describeColumn).join(', ')
  const lines = [described ? `Table ${name} (columns: ${described})` : `Table ${name}`]
  if (rows[0]) {
    const keys = Object.keys(rows[0])
    const values = rows
      .slice(0, mostContextRows)
      .map((row) => keys.map((key) => sampleValue(nameInRow(row, key), row[key])))
    lines.push(
      `Sample rows (up to ${mostContextRows}, read-only evidence):`,
      ...[keys, ...values].map((cells) => `  ${cells.join(' | ')}`),
    )
  }
  return lines.join('\n')
}

const describeColumn = ({ name, dataType, isPrimaryKey, nullable }: LiveColumn): string =>
  `${name} ${dataType || 'unknown'}${isPrimaryKey ? ' PK' : ''}${nullable === false ? ' NOT NULL' : ''}`

function sampleValue(name: string, value: LiveRow[string] = null): string {
  if (value === null) return 'NULL'
  const text = String(publicValue(value, name))
  return cutOff(text, longestCell)
}

/** Tables of settings name a value in the column beside it. */
export function nameInRow(row: LiveRow, column: string): string {
  if (!/(?:^|[a-z_])(?:content|data|val|value)$/i.test(column)) return column
  const { [column]: _, ...others } = row
  return (
    Object.values(others)
      .map(textOf)
      .find((name) => /^[\w.:/-]{1,80}$/.test(name) && mayNameSecret(name)) ?? column
  )
}

/** What stands under the names of secrets, to be hidden elsewhere, too. */
export const secretsOfRows = (rows: readonly LiveRow[]): string[] =>
  rows
    .flatMap((row) =>
      Object.entries(row).map(([column, value]) =>
        isSecretValue(nameInRow(row, column), value) ? textOf(value) : '',
      ),
    )
    .filter(isFoundElsewhere)
