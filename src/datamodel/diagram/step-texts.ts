/*
 * Turns the sentences of a reconciliation into texts in the user's language. Steps and safeguards
 * are recognised by their exact wording, open questions mostly by their code, so a sentence that
 * is reworded at its source has to be reworded here too. What isn't recognised falls through to
 * the sentence itself, for steps by way of said.
 */
import { i18n } from '../../locales/i18n'
import { said } from '../../locales/said'
import { nameIsTaken } from '../core/reconciliation/migration-plan'
import { hiddenTables } from '../core/reconciliation/open-questions'
import { reconciliationSafeguards } from '../core/reconciliation/reconcile'
import type { MigrationStep, OpenQuestion, Reconciliation } from '../core/reconciliation/reconciliation'

// The reconciliation speaks English. Its known sentences are shown in the user's language, others as they are.

export function migrationStepText(
  { kind, target: table, description }: MigrationStep,
  { tables }: Reconciliation,
): string {
  // An orphan or unknown table has no entry here, so the two sentences that name a model are
  // skipped.
  const model = tables.find((entry) => entry.table === table)?.logicalName
  if (model !== undefined) {
    // The whole sentence is rebuilt and compared, so a step of the same kind with other words
    // keeps its own words.
    if (kind === 'create_table' && description === `Create table ${table} (modeled as ${model}).`) {
      return i18n.t('database.er.createTableText', { table, model })
    }
    const change = `Bring live table ${table} in line with the ${model} model using additive changes.`
    if (kind === 'alter_table' && description === change) {
      return i18n.t('database.er.alterTableText', { table, model })
    }
  }
  if (kind === 'review_orphan_table') return i18n.t('database.er.orphanHint')
  switch (description) {
    case 'Review orphan rows and key compatibility before adding this foreign key.':
      return i18n.t('database.er.reviewForeignKeyText')
    case 'Review index definitions; existing index metadata is not available.':
      return i18n.t('database.er.reviewIndexesText')
    case 'Review index definitions; the database has no index on these columns.':
      return i18n.t('database.er.reviewMissingIndexesText')
    case nameIsTaken:
      return i18n.t('database.er.nameOfViewText')
    default:
      return said(description)
  }
}

/**
 * The s flag lets the captured relationship contain line breaks.
 */
const unenforced =
  /^Modeled relationship (.+) is not enforced by a foreign-key constraint in the live database\. Confirm whether the constraint should be added\.$/s

export function openQuestionText({ code, message }: OpenQuestion): string {
  if (code === 'no_live_database') return i18n.t('database.er.noLiveText')
  if (code === 'live_database_not_compared') return i18n.t('database.er.notComparedText')
  // The message has to begin with the text of hiddenTables: as many characters are cut off, and
  // the rest is shown as the tables.
  if (code === 'tables_hidden') {
    return i18n.t('database.er.hiddenTablesText', { tables: message.slice(hiddenTables.length) })
  }
  // Gives false for another code and undefined for other words; both lead to the plain message.
  const relation = code === 'relationship_not_enforced' && unenforced.exec(message)?.[1]
  return relation ? i18n.t('database.er.relationshipUnenforcedText', { relation }) : message
}

/**
 * In the order of reconciliationSafeguards, as the two are matched by position.
 */
const safeguardKeys = [
  'database.er.safeGenerate',
  'database.er.safePreserve',
  'database.er.safeAdditive',
  'database.er.safeReview',
  'database.er.safeRelations',
]

export function safeguardText(sentence: string): string {
  // An unknown sentence has index -1, which finds no key.
  const key = safeguardKeys[(reconciliationSafeguards as readonly string[]).indexOf(sentence)]
  return key ? i18n.t(key) : sentence
}
