import type { TFunction } from 'i18next'
import { errorText } from '../../base/error-text'
import { isRecord, isText } from '../../base/record'
import { tryJson } from '../../base/try-json'
import {
  type DatabaseDesign,
  DesignValidationError,
  validateDatabaseDesign,
} from '../core/design/database-design'
import { newKey } from '../core/design/edit-design'

/** A design while somebody works on it: it may be incomplete, or no design at all. */
export interface Draft {
  text: string
  /** What the text says, where it has tables to show. */
  design?: DatabaseDesign
}

export const draftOf = (design: DatabaseDesign): Draft => ({ text: JSON.stringify(design, null, 2), design })

export function readDraft(text: string): Draft {
  const design = tryJson(text)
  return hasTables(design) ? { text, design } : { text }
}

const isListOf = (value: unknown, isItem: (item: Record<string, unknown>) => boolean): boolean =>
  Array.isArray(value) && value.every((item) => isRecord(item) && isItem(item))

const hasTables = (design: unknown): design is DatabaseDesign =>
  isRecord(design) &&
  isListOf(
    design.tables,
    ({ name, columns, indexes }) =>
      isText(name) &&
      isListOf(columns, (column) => isText(column.name) && isText(column.type)) &&
      isListOf(indexes, (index) => Array.isArray(index.columns)),
  )

/** The draft as it can be saved, or what keeps it from that. An empty one is neither. */
export function checkDraft(text: string, t: TFunction): { design?: DatabaseDesign; problem?: string } {
  if (!text) return {}
  try {
    return { design: validateDatabaseDesign(text) }
  } catch (error) {
    if (error instanceof DesignValidationError) {
      return { problem: t(`database.design.${error.code}`, error.values) }
    }
    return {
      problem: error instanceof SyntaxError ? t('database.design.invalidJson') : errorText(error),
    }
  }
}

export const manualDesign = (summary: string): DatabaseDesign => ({
  version: 1,
  summary,
  assumptions: [],
  tables: [{ name: 'entity', description: '', columns: [newKey('Primary key')], indexes: [] }],
})
