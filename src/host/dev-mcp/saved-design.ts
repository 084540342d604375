import { isRecord, textOf } from '../../base/record'
import { type DatabaseDesign, validateDatabaseDesign } from '../../datamodel/core/design/database-design'
import { type DialectId, dialectOptions } from '../../datamodel/core/sql/dialects'
import { readRecord } from '../record-place'
import { documentAt } from '../workspace-index'
import type { ToolContext } from './tool'

interface SavedDesign {
  dialect: DialectId
  plan: DatabaseDesign
  /** Of the text that it was made for. */
  sourceFingerprint: string
}

/** The tables that the user has designed for this very document: for a dialect, or else those that were saved last. */
export async function savedDesign(
  { folder, specification }: ToolContext,
  wanted?: DialectId,
): Promise<SavedDesign | undefined> {
  const id = await documentAt(folder, specification.path)
  if (id === undefined) return
  const dialects = wanted ? [wanted] : dialectOptions.map(({ value }) => value)
  const read = dialects.map(async (dialect) => {
    const record = await readRecord(folder, `${id}/design/${dialect}`)
    return isRecord(record) ? [{ dialect, record }] : []
  })
  const [newest] = (await Promise.all(read))
    .flat()
    .sort((one, other) => textOf(other.record.updatedAt).localeCompare(textOf(one.record.updatedAt)))
  if (!newest) return
  const { dialect, record } = newest
  return {
    dialect,
    plan: validateDatabaseDesign(JSON.stringify(record.plan)),
    sourceFingerprint: textOf(record.sourceFingerprint),
  }
}
