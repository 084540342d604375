import { clipped } from '../../../base/clipped'
import { type JsonObject, listOf } from '../../../base/record'
import { inSteps } from '../../../base/steps'
import { type DataModel, readDataModel } from '../../../datamodel/core/entities/extract-entities'
import { tableKey } from '../../../datamodel/core/entities/naming'
import type { LiveForeignKey, LiveTable } from '../../../datamodel/core/live/live-table'
import { markdownReport } from '../../../datamodel/core/reconciliation/markdown-report'
import { reconcileDataModel } from '../../../datamodel/core/reconciliation/reconcile'
import { deploymentScript } from '../../../datamodel/core/sql/deployment-script'
import type { DialectId } from '../../../datamodel/core/sql/dialects'
import type { OpenApiDocument } from '../../../openapi/document'
import { publicPart } from '../../../openapi/secrets/document'
import { secretsOfDocument } from '../../../openapi/secrets/secrets-of-document'
import { withoutSecrets } from '../../../openapi/secrets/without-secrets'
import { fromParameter, pageOf, textPage } from '../answer-size'
import type { Tool, ToolContext } from '../tool'

const dialect = {
  type: 'string',
  enum: ['mysql', 'sqlserver', 'oracle'],
  description: 'The database; MySQL without it.',
}
const text = { type: 'string' }
const tables = {
  type: 'array',
  items: text,
  description: 'Only these tables, as the answer without it names them.',
}
const comparison = {
  dialect,
  tables,
  from: fromParameter,
  liveTables: {
    type: 'array',
    description: "The database's tables as they are, to compare the API with.",
    items: {
      type: 'object',
      properties: {
        schema: text,
        name: text,
        columns: {
          type: 'array',
          items: {
            type: 'object',
            properties: {
              name: text,
              dataType: { type: 'string', description: 'As the database writes it, such as "varchar(255)".' },
              nullable: { type: 'boolean' },
              isPrimaryKey: { type: 'boolean' },
            },
            required: ['name'],
          },
        },
      },
      required: ['name', 'columns'],
    },
  },
  liveForeignKeys: {
    type: 'array',
    description: "The database's foreign keys, one entry for each column.",
    items: {
      type: 'object',
      properties: { table: text, column: text, refTable: text, refColumn: text },
      required: ['table', 'column', 'refTable', 'refColumn'],
    },
  },
}

/** Sample rows are made of its examples, and vary them: no secret may stand in one. */
async function openDocument(document: OpenApiDocument): Promise<OpenApiDocument> {
  const secrets = await inSteps(secretsOfDocument(document))
  const text = JSON.stringify(publicPart(document))
  return JSON.parse(secrets.length > 0 ? withoutSecrets(text, secrets) : text)
}

/** What the document describes, or the part of it that the agent wants. */
async function modelFor({ tables: wanted }: JsonObject, { specification }: ToolContext): Promise<DataModel> {
  const model = readDataModel(await openDocument(await specification.document()))
  if (wanted === undefined) return model
  const { entities, leftOut } = model
  const names = new Set(listOf(wanted).map((name) => tableKey(String(name))))
  const found = entities.filter(
    ({ name, tableName }) => names.has(tableKey(tableName)) || names.has(tableKey(name)),
  )
  if (found.length > 0) {
    return { entities: found, leftOut: [...entities.filter((entity) => !found.includes(entity)), ...leftOut] }
  }
  const known = clipped(entities.map(({ tableName }) => tableName).join(', '), 2000)
  throw new Error(`The document describes none of these tables. It has: ${known}.`)
}

async function reconcile(args: JsonObject, context: ToolContext) {
  return reconcileDataModel({
    doc: await context.specification.document(),
    ...(await modelFor(args, context)),
    dialectId: args.dialect as DialectId | undefined,
    liveTables: args.liveTables as LiveTable[] | undefined,
    liveForeignKeys: args.liveForeignKeys as LiveForeignKey[] | undefined,
  })
}

export const dataModelTools: Tool[] = [
  {
    name: 'datamodel_reconcile',
    description:
      'Derive tables and relationships from the API and compare them with a database. Answers an overview; name tables to get their columns, differences and proposed SQL, which is never run.',
    parameters: comparison,
    effect: 'reads',
    async run(args, context) {
      const {
        tables: all,
        summary,
        dialect: id,
        source,
        openQuestions,
        orphanTables,
      } = await reconcile(args, context)
      if (args.tables !== undefined) {
        const { items, ...page } = pageOf(all, args.from)
        return { dialect: id, ...page, tables: items }
      }
      const overview = all.map(({ table, status, columns, relationships, diffs }) => ({
        table,
        status,
        columns: columns.length,
        refersTo: [...new Set(relationships.map(({ toTable }) => toTable))],
        ...(diffs.length > 0 && { differences: diffs.length }),
      }))
      const { items, ...page } = pageOf(overview, args.from, { room: 15_000 })
      return {
        dialect: id,
        source,
        summary,
        ...page,
        tables: items,
        ...(orphanTables.length > 0 && {
          onlyInDatabase: pageOf(
            orphanTables.map(({ table }) => table),
            0,
            { room: 3000 },
          ),
        }),
        openQuestions: pageOf(openQuestions, 0, { room: 5000 }),
      }
    },
  },
  {
    name: 'datamodel_report',
    description: 'The same comparison as a Markdown report, with relationships and recommendations.',
    parameters: comparison,
    effect: 'reads',
    run: async (args, context) => textPage(markdownReport(await reconcile(args, context)), args.from),
  },
  {
    name: 'datamodel_deployment_script',
    description:
      'Write the SQL of a fresh database for the API: tables, indexes, sample rows. Never runs it.',
    parameters: {
      dialect,
      tables,
      sampleRows: { type: 'integer', minimum: 0, maximum: 50, description: 'For each table; 5 without it.' },
      from: fromParameter,
    },
    effect: 'reads',
    async run(args, context) {
      const { dialect: chosen = 'mysql', sampleRows, from } = args
      const { entities, leftOut } = await modelFor(args, context)
      const options = { sampleRows: sampleRows as number | undefined, leftOut }
      return textPage(deploymentScript(chosen as DialectId, entities, options).sql, from)
    },
  },
]
