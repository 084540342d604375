/*
 * Works out the tables that an API needs, and gives them as a comparison with the connected
 * database, as a report or as a deployment script. Each run parses the document and settles the
 * dialect before it picks the tables, because a saved design belongs to one dialect; without one,
 * the tables come from the schemas. The comparison and the report share one reconciliation, which
 * takes in the live catalog where it can be read. Functions throw what went wrong, and attempt
 * makes a failed result of it.
 */
import { errorText } from '../../base/error-text'
import { isRecord, type JsonObject, textOf } from '../../base/record'
import { captureCatalogSnapshot } from '../../datamodel/connections/catalog-snapshot'
import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import { modelOf, originOf } from '../../datamodel/core/design/model-of'
import { markdownReport } from '../../datamodel/core/reconciliation/markdown-report'
import { mermaidErDiagram } from '../../datamodel/core/reconciliation/mermaid-diagram'
import { reconcileDataModel } from '../../datamodel/core/reconciliation/reconcile'
import type { MigrationStep } from '../../datamodel/core/reconciliation/reconciliation'
import { deploymentScript } from '../../datamodel/core/sql/deployment-script'
import { type DialectId, scriptStart, sqlDialects } from '../../datamodel/core/sql/dialects'
import { designedDialect, savedDesign } from '../../datamodel/designs/saved-model'
import {
  type AssistantTool,
  attempt,
  parametersOf,
  type ToolCard,
  type ToolContext,
  type ToolResult,
  toolText,
} from './assistant-tool'
import { databaseDialects, dialectsHint, isDialect } from './database-tools'
import { notParseable } from './document-tools'
import { shapeReconciliation } from './shape-reconciliation'

function checkDialect({ dialect: value }: JsonObject, otherwise: DialectId): DialectId {
  // Undefined, null and an empty string all count as not given. Any other unknown value throws, so
  // "sqlite" gives an error and not a script in a dialect that nobody asked for.
  if ((value ?? '') === '') return otherwise
  if (isDialect(value)) return value
  throw new Error(`dialect must be one of ${databaseDialects.join(', ')} (got "${textOf(value)}").`)
}

async function parsedDocument({ readSpec }: ToolContext): Promise<{ text: string; document: JsonObject }> {
  const { text, document } = await readSpec()
  // Stops here because all that follows reads the document as a record.
  if (!isRecord(document)) throw new Error(notParseable)
  return { text, document }
}

/** The tables that the user sees, and where they come from. */
function modelFor(
  { text, document }: Awaited<ReturnType<typeof parsedDocument>>,
  { documentId }: ToolContext,
  dialect: DialectId,
) {
  // Looked up by document and dialect together: a design saved for oracle isn't found for mysql,
  // and the plan is then undefined.
  const design = savedDesign(documentId, dialect)
  return { model: originOf(design, text), ...modelOf(document, design?.plan) }
}

/** The connected database as it is now; one that can't be read whole is no evidence, and the model is told why. */
async function liveDatabase() {
  // Has three outcomes: nothing without a connected profile, the profile with its snapshot, or the
  // profile with the reason why the catalog couldn't be read.
  const { status, activeProfile } = useDatabaseConnectionStore.getState()
  const profile = status === 'connected' ? activeProfile() : undefined
  if (!profile) return {}
  try {
    return { profile, snapshot: await captureCatalogSnapshot(profile.id) }
  } catch (error) {
    // Returned and not thrown, so the tables can still be worked out without a live side.
    return { profile, databaseError: errorText(error) }
  }
}

async function reconcile(args: JsonObject, context: ToolContext) {
  const spec = await parsedDocument(context)
  // Comes before the dialect is chosen, since a connected profile has a say in it.
  const { profile, snapshot, databaseError } = await liveDatabase()
  // The first that is there wins: the argument, the connected database, the saved design, mysql.
  // With "oracle" in the call and a sqlserver database connected, it is oracle.
  const dialectId = checkDialect(args, profile?.dialect ?? designedDialect(context.documentId) ?? 'mysql')
  const { model, ...tables } = modelFor(spec, context, dialectId)
  // The live parts are handed over together or not at all. After a failed read the profile is
  // still passed, but no live tables, which is how the comparison tells a lost catalog from an
  // empty one.
  const reconciliation = reconcileDataModel({
    doc: spec.document,
    dialectId,
    ...tables,
    database: profile,
    ...(snapshot && {
      liveTables: snapshot.tables,
      liveForeignKeys: snapshot.foreignKeys,
      liveViews: snapshot.views,
      liveIndexes: snapshot.indexes,
    }),
  })
  // The error is a key only where there is one, because callers spread these extras straight into
  // their output.
  return { reconciliation, model, ...(databaseError && { databaseError }) }
}

function checkSampleRows(value: unknown): number {
  // A missing value counts as 0 and "30" as 30, while 2.5, -1 and 51 are refused instead of being
  // rounded or clamped.
  const count = Number(value ?? 0)
  if (Number.isInteger(count) && count >= 0 && count <= 50) return count
  throw new Error('sampleRows must be an integer between 0 and 50.')
}

/**
 * The words in "otherwise" only inform the model. The real fallback is passed to checkDialect, so
 * the two have to be changed together.
 */
const dialectParameter = (otherwise: string) => ({
  type: 'string',
  enum: databaseDialects,
  description: `Target SQL dialect; ${otherwise} when omitted.`,
})
const liveDialect = dialectParameter('that of the connected database, of the saved design or else mysql')

/** The SQL of a result goes to the user on a card: a model that writes it down would change it. */
async function attemptSql(
  label: string,
  work: () => Promise<{ output: object; dialect?: DialectId; sql?: string }>,
): Promise<ToolResult> {
  // Set from inside the work, as attempt passes on only the output. It stays undefined if the work
  // throws before it gets there.
  let card: ToolCard | undefined
  const result = await attempt(label, async () => {
    const { output, dialect, sql } = await work()
    // Both are needed: without a dialect, or with an empty script, the user gets no card.
    if (dialect && sql) card = { type: 'sql', title: `SQL · ${sqlDialects[dialect].label}`, dialect, sql }
    return output
  })
  return result.ok && card ? { ...result, card } : result
}

/**
 * Keeps the order of the plan and numbers each step from its own field. Step 2, "Add name", with
 * one statement gives "-- 2. Add name" and below it the statement with a semicolon. A step without
 * SQL still leaves its comment line.
 */
const scriptOf = (dialect: DialectId, plan: readonly MigrationStep[]): string =>
  scriptStart[dialect] +
  plan
    .map(({ order, description, sql }) =>
      [`-- ${order}. ${description}`, ...sql.map((statement) => `${statement};`)].join('\n'),
    )
    .join('\n\n')

/** The tables that an API needs. They write SQL and never run it. */
export const datamodelTools: AssistantTool[] = [
  {
    id: 'datamodel.reconcile',
    risk: 'read',
    argsHint: `{ dialect?: ${dialectsHint}, showSql?: boolean, includeSql?: boolean, includeColumns?: boolean }`,
    parameters: parametersOf({
      dialect: liveDialect,
      showSql: {
        type: 'boolean',
        default: false,
        description: 'Shows the user the SQL of the migration in a card. For whoever asks for the SQL.',
      },
      includeSql: {
        type: 'boolean',
        default: true,
        description: 'Whether each step of the migration has its additive SQL.',
      },
      includeColumns: {
        type: 'boolean',
        default: true,
        description:
          'Whether every table has its pairs of modeled and live columns; false gives a compact overview of status and impact.',
      },
    }),
    description:
      'Takes the tables that the user has designed and saved, or else derives them (columns, foreign keys, many-to-many link tables) from the current OpenAPI schemas, as "model" says, and reconciles them with the connected read-only database, if there is one. Returns authoritative facts in four layers: "observed" (live orphan tables, enforced and live-only foreign keys), "modeled" (for each table its status missing, drift, matched or extra, pairs of modeled and live columns, diffs, the API operations concerned, and the modeled edges), "proposed" (an ordered additive migration plan with blockedBy and SQL) and "inferred" (derived link tables, open questions, safeguards). Call it before you answer any request to generate tables or SQL from the APIs, to map relationships, to compare with a live database, or to judge which tables and APIs a change affects. Ground every table, column, relationship and statement in its result; never invent DDL. Read-only: the SQL is generated and never run.',
    run: (args, context) =>
      attemptSql(toolText('datamodel.reconcile'), async () => {
        // What is left in "problem" is the origin of the tables and, after a failed read, the
        // database error; both belong in the answer.
        const { reconciliation, ...problem } = await reconcile(args, context)
        // Only a literal false turns these off, so a missing value or the text "false" leaves them
        // on.
        const wanted = {
          includeSql: args.includeSql !== false,
          includeColumns: args.includeColumns !== false,
        }
        const { dialect, migrationPlan } = reconciliation
        // The card takes its SQL from the plan itself and not from the shaped output, so showSql
        // works even with includeSql set to false. It needs a literal true.
        return {
          output: { ...problem, ...shapeReconciliation(reconciliation, wanted) },
          ...(args.showSql === true && { dialect, sql: scriptOf(dialect, migrationPlan) }),
        }
      }),
  },
  {
    id: 'datamodel.report',
    risk: 'read',
    argsHint: `{ dialect?: ${dialectsHint} }`,
    parameters: parametersOf({ dialect: liveDialect }),
    description:
      'Gives the same reconciliation as a Markdown brief that can be shared, with a Mermaid erDiagram in it and the compact summary. Use it for an ER or schema analysis as text, or for a diagram to paste elsewhere; use datamodel.reconcile for structured JSON to reason with or to generate SQL from.',
    run: (args, context) =>
      attempt(toolText('datamodel.report'), async () => {
        const { reconciliation, ...problem } = await reconcile(args, context)
        const { dialect, source, summary } = reconciliation
        // A failed read shows here as an error from "problem" next to the connected flag of the
        // reconciliation, so the report isn't taken for one without any database.
        return {
          ...problem,
          dialect,
          connected: source.database.connected,
          summary,
          markdown: markdownReport(reconciliation),
          mermaid: mermaidErDiagram(reconciliation),
        }
      }),
  },
  {
    id: 'datamodel.deploymentScript',
    risk: 'read',
    argsHint: `{ dialect?: ${dialectsHint}, sampleRows?: number }`,
    parameters: parametersOf({
      dialect: dialectParameter('that of the saved design or else mysql'),
      sampleRows: {
        type: 'integer',
        minimum: 0,
        maximum: 50,
        default: 0,
        description:
          'Sample INSERT rows for each table, the same each time; 0 gives DDL only. Link tables are never filled.',
      },
    }),
    description:
      'Writes one idempotent, forward-only SQL deployment script for a fresh database, from the saved design or else the current schemas: CREATE TABLE IF NOT EXISTS in the order of the foreign keys, secondary indexes, and sample rows if wanted ("sampleRows" 0 to 50, default 0; link tables are never filled). It does not compare with a live database; for the migration of an existing one use datamodel.reconcile. The user sees the SQL in a card, so never repeat it in the message. It is never run.',
    run: (args, context) =>
      attemptSql(toolText('datamodel.deployment'), async () => {
        const spec = await parsedDocument(context)
        // Leaves the connected database out of the choice, unlike the reconciliation, because the
        // script is for a new one.
        const dialect = checkDialect(args, designedDialect(context.documentId) ?? 'mysql')
        // Checked before any table is worked out, so a bad count fails early.
        const sampleRows = checkSampleRows(args.sampleRows)
        const { model, entities, leftOut } = modelFor(spec, context, dialect)
        // Takes the SQL apart from the counts, such as tableCount and insertRowCount. The script
        // then goes both into the output for the model and onto the card for the user.
        const { sql, ...counts } = deploymentScript(dialect, entities, { sampleRows, leftOut })
        return { output: { dialect, model, ...counts, shown: true, sql }, dialect, sql }
      }),
  },
]
