import type { JsonObject } from '../../../base/record'
import { extractEntities } from '../../../datamodel/core/entities/extract-entities'
import type { LiveForeignKey, LiveTable } from '../../../datamodel/core/live/live-table'
import { markdownReport } from '../../../datamodel/core/reconciliation/markdown-report'
import { reconcileDataModel } from '../../../datamodel/core/reconciliation/reconcile'
import { deploymentScript } from '../../../datamodel/core/sql/deployment-script'
import type { DialectId } from '../../../datamodel/core/sql/dialects'
import type { Tool, ToolContext } from '../tool'

const dialect = {
  type: 'string',
  enum: ['mysql', 'sqlserver', 'oracle'],
  description: 'The database; MySQL without it.',
}
const text = { type: 'string' }
const comparison = {
  dialect,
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

async function reconcile(args: JsonObject, { specification }: ToolContext) {
  return reconcileDataModel({
    doc: await specification.document(),
    dialectId: args.dialect as DialectId | undefined,
    liveTables: args.liveTables as LiveTable[] | undefined,
    liveForeignKeys: args.liveForeignKeys as LiveForeignKey[] | undefined,
  })
}

export const dataModelTools: Tool[] = [
  {
    name: 'datamodel_reconcile',
    description:
      'Derive tables and relationships from the API and compare them with a database. Proposes SQL and never runs it.',
    parameters: comparison,
    effect: 'reads',
    run: reconcile,
  },
  {
    name: 'datamodel_report',
    description: 'The same comparison as a Markdown report, with relationships and recommendations.',
    parameters: comparison,
    effect: 'reads',
    run: async (args, context) => markdownReport(await reconcile(args, context)),
  },
  {
    name: 'datamodel_deployment_script',
    description:
      'Write the SQL of a fresh database for the API: tables, indexes, sample rows. Never runs it.',
    parameters: {
      dialect,
      sampleRows: { type: 'integer', minimum: 0, maximum: 50, description: 'For each table; 5 without it.' },
    },
    effect: 'reads',
    async run({ dialect: chosen = 'mysql', sampleRows }, { specification }) {
      const entities = extractEntities(await specification.document())
      return deploymentScript(chosen as DialectId, entities, { sampleRows: sampleRows as number | undefined })
        .sql
    },
  },
]
