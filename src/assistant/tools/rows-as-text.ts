import { cutOff } from '../../base/clipped'
import { knownSecrets } from '../../base/known-secrets'
import { isFilled, isText, textOf } from '../../base/record'
import { isSecretValue, mayNameSecret } from '../../base/secret-name'
import type { LiveRow } from '../../bridge/services/database'
import { ownMember } from '../../openapi/document'
import { withoutKeys } from '../../openapi/secrets/made-up'
import { asRedacted, removed } from '../../openapi/secrets/stand-in'
import { publicValue } from '../../openapi/secrets/value'
import { isFoundElsewhere } from '../../openapi/secrets/without-secrets'
import { rememberSecrets } from '../../platform/secrets-of-page'

const longestCell = 200
/** A conversation remembers a turn word by word up to here. */
const longestText = 3000

interface Found {
  columns: readonly string[]
  /** Those that show secrets, whatever they are called here. */
  secretColumns: readonly string[]
  rows: readonly LiveRow[]
  rowCount: number
}

/**
 * What a query has found, as its user reads it before a model does: whole rows, as many as have room. What a column of
 * secrets holds is hidden in the others, too.
 */
export function rowsAsText({ columns, secretColumns, rows, rowCount }: Found): string {
  const secret = new Set(secretColumns)
  const inColumns = rows.flatMap((row) => secretColumns.map((column) => textOf(ownMember(row, column))))
  const hidden = [...inColumns, ...rows.flatMap(secretsOfRow)].filter(isFoundElsewhere)
  rememberSecrets(hidden)
  const known = knownSecrets(hidden)
  const cellFor = (column: string, row: LiveRow): string => {
    const value = ownMember(row, column)
    if (secret.has(column) && isFilled(value)) return removed
    const open = publicValue(value, nameInRow(row, column)) ?? 'NULL'
    return isText(open)
      ? cutOff(withoutKeys(known.without(open, asRedacted), asRedacted), longestCell)
      : String(open)
  }
  const lines = [columns.join(' | ')]
  let left = longestText - lines[0]!.length
  for (const row of rows) {
    const line = columns.map((column) => cellFor(column, row)).join(' | ')
    left -= line.length + 1
    if (left < 0) break
    lines.push(line)
  }
  return `${lines.length - 1} / ${rowCount}\n${lines.join('\n')}`
}

/** Tables of settings name a value in the column beside it. */
function nameInRow(row: LiveRow, column: string): string {
  if (!/(?:^|[a-z_])(?:content|data|val|value)$/i.test(column)) return column
  const { [column]: _, ...others } = row
  return (
    Object.values(others)
      .map(textOf)
      .find((name) => /^[\w.:/-]{1,80}$/.test(name) && mayNameSecret(name)) ?? column
  )
}

const secretsOfRow = (row: LiveRow): string[] =>
  Object.entries(row).flatMap(([column, value]) =>
    isSecretValue(nameInRow(row, column), value) ? [textOf(value)] : [],
  )
