import { fingerprint } from '../../base/fingerprint'
import { isRecord, isText, type JsonObject } from '../../base/record'
import { type DatabaseDesign, validateDatabaseDesign } from '../core/design/database-design'
import { type DesignRecord, type DesignRevision, trimDesignHistory } from './design-history'

export interface SavedDesigns {
  /** By `designKey`. */
  designs: Record<string, DesignRecord>
  /** Records that this version can't read, as they were stored: another one may. */
  unreadable: Record<string, unknown>
}

export const normalizeDesign = (plan: unknown): DatabaseDesign => validateDatabaseDesign(JSON.stringify(plan))

const entriesOf = (value: unknown): [string, unknown][] => (isRecord(value) ? Object.entries(value) : [])

/** Of a version that could not design by itself. */
export function withoutAutomatic(stored: unknown): SavedDesigns {
  const designs = entriesOf(isRecord(stored) && stored.designs).map(([key, record]) => [
    key,
    isRecord(record) ? { ...record, autoUpdate: false } : record,
  ])
  return { designs: Object.fromEntries(designs), unreadable: {} }
}

export function readDesigns(stored: unknown): SavedDesigns {
  const { designs, unreadable } = isRecord(stored) ? stored : {}
  const read: SavedDesigns = { designs: {}, unreadable: Object.fromEntries(entriesOf(unreadable)) }
  for (const [key, record] of entriesOf(designs)) {
    try {
      read.designs[key] = readRecord(record)
    } catch {
      read.unreadable[key] = record
    }
  }
  return read
}

function readRecord(stored: unknown): DesignRecord {
  if (!isRecord(stored)) throw new Error('Not a design.')
  // Early records held the whole text of their document.
  const { source, history, ...record } = stored
  const sourceFingerprint = record.sourceFingerprint ?? (isText(source) ? fingerprint(source) : undefined)
  if (!isText(sourceFingerprint) || !isText(record.updatedAt)) throw new Error('A design without its source.')
  const plan = normalizeDesign(record.plan)
  return {
    ...(record as Partial<DesignRecord>),
    plan,
    sourceFingerprint,
    updatedAt: record.updatedAt,
    ...(Array.isArray(history) && { history: trimDesignHistory(history.map(readRevision)) }),
    baseline: record.baseline === undefined ? plan : normalizeDesign(record.baseline),
    baselineConfirmed: record.baselineConfirmed === true,
    autoUpdate: record.autoUpdate === true,
  }
}

function readRevision(stored: unknown): DesignRevision {
  const { id, number, createdAt, sourceFingerprint, plan }: JsonObject = isRecord(stored) ? stored : {}
  if (!isText(id) || !Number.isInteger(number) || !isText(createdAt) || !isText(sourceFingerprint)) {
    throw new Error('Not a version of a design.')
  }
  return { id, number: number as number, createdAt, sourceFingerprint, plan: normalizeDesign(plan) }
}
