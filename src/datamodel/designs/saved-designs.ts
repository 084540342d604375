/*
 * Turns stored data of unknown shape into a design record, or throws. readDesign checks the record
 * itself and hands each entry of the history to readRevision; both pass their plans through
 * normalizeDesign.
 */
import { fingerprint } from '../../base/fingerprint'
import { isRecord, isText, type JsonObject } from '../../base/record'
import { type DatabaseDesign, validateDatabaseDesign } from '../core/design/database-design'
import { type DesignRecord, type DesignRevision, trimDesignHistory } from './design-history'

/**
 * The validator takes JSON text, so a parsed plan is written out again first.
 */
export const normalizeDesign = (plan: unknown): DatabaseDesign => validateDatabaseDesign(JSON.stringify(plan))

/** Fails for what this version can't read. */
export function readDesign(stored: unknown): DesignRecord {
  if (!isRecord(stored)) throw new Error('Not a design.')
  // Early records held the whole text of their document.
  const { source, history, ...record } = stored
  // A stored fingerprint wins; the old text is hashed only if there is none. The text itself was
  // taken out above and doesn't reach the result.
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
  // Anything but a record becomes an empty one and fails the check below. One such entry fails the
  // whole design.
  const { id, number, createdAt, sourceFingerprint, plan }: JsonObject = isRecord(stored) ? stored : {}
  if (!isText(id) || !Number.isInteger(number) || !isText(createdAt) || !isText(sourceFingerprint)) {
    throw new Error('Not a version of a design.')
  }
  // Number.isInteger doesn't narrow the type, hence the cast.
  return { id, number: number as number, createdAt, sourceFingerprint, plan: normalizeDesign(plan) }
}
