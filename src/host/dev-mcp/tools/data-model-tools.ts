/*
 * Derives database tables for an API, compares them with the tables of a real database and writes
 * SQL for them, without connecting to one. Each tool starts at modelFor, which takes the user's
 * saved design or else the tables of the document, and narrows them to those named. The comparison
 * and the report share reconcile; the deployment script uses the model directly. The origin of the
 * tables travels along to each answer, since an agent has to know whose design it reads. Answers
 * are cut into pages, with "from" as the place to go on.
 */
import { clipped } from '../../../base/clipped'
import { errorText } from '../../../base/error-text'
import { type JsonObject, listOf } from '../../../base/record'
import { inSteps } from '../../../base/steps'
import { modelOf, originOf } from '../../../datamodel/core/design/model-of'
import type { DataModel } from '../../../datamodel/core/entities/extract-entities'
import { tableKey } from '../../../datamodel/core/entities/naming'
import type { LiveForeignKey, LiveTable } from '../../../datamodel/core/live/live-table'
import { markdownReport } from '../../../datamodel/core/reconciliation/markdown-report'
import { reconcileDataModel } from '../../../datamodel/core/reconciliation/reconcile'
import { deploymentScript } from '../../../datamodel/core/sql/deployment-script'
import type { DialectId } from '../../../datamodel/core/sql/dialects'
import { onOneLine } from '../../../datamodel/core/sql/sql-comment'
import type { OpenApiDocument } from '../../../openapi/document'
import { publicPart } from '../../../openapi/secrets/document'
import { secretsOfDocument, withoutKnown } from '../../../openapi/secrets/secrets-of-document'
import { fromParameter, pageOf, textPage } from '../answer-size'
import { savedDesign } from '../saved-design'
import type { Tool, ToolContext } from '../tool'

/**
 * The default is left to wholeModel and not written into the schema, since it depends on whether a
 * design is saved.
 */
const dialect = {
  type: 'string',
  enum: ['mysql', 'sqlserver', 'oracle'],
  description: 'The database; without it that of the saved design, or MySQL.',
}
const text = { type: 'string' }
const tables = {
  type: 'array',
  items: text,
  description: 'Only these tables, as the answer without it names them.',
}
/**
 * The overview and the report take the same parameters, so an agent can repeat a call under the
 * other name.
 */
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

/** An agent asks for page after page of the same tables. */
const opened = new WeakMap<OpenApiDocument, Promise<OpenApiDocument>>()
/**
 * The promise is stored and not its result, so calls that come while the first is still at work
 * wait for the same one. The key is the document object itself: another object is worked through
 * anew, and an entry can go once nothing else holds its document.
 */
function openDocument(document: OpenApiDocument): Promise<OpenApiDocument> {
  const known = opened.get(document) ?? withoutItsSecrets(document)
  opened.set(document, known)
  return known
}

/** Sample rows are made of its examples, and vary them: no secret may stand in one. */
const withoutItsSecrets = async (document: OpenApiDocument): Promise<OpenApiDocument> =>
  withoutKnown(publicPart(document), await inSteps(secretsOfDocument(document))) as OpenApiDocument

interface Model extends DataModel {
  dialectId: DialectId
  /** Where the tables come from. */
  origin: string
}

/** The tables that the user has designed, or else those that the document describes. */
async function wholeModel({ dialect: wanted }: JsonObject, context: ToolContext): Promise<Model> {
  const given = wanted as DialectId | undefined
  let trouble = ''
  // A design that can not be read does not end the call. The tables then come from the document,
  // and the trouble is added to the origin, so the agent does not take them for the user's own.
  const saved = await savedDesign(context, given).catch((error) => {
    trouble = ` Whether the user has designed others could not be read: ${errorText(error)}`
    return undefined
  })
  const { specification } = context
  // A byte order mark at the start is not part of the content and is taken off before originOf
  // gets the text.
  const text = (await specification.text()).replace(/^\ufeff/, '')
  // With a saved design the document is not opened at all, and modelOf works from the plan alone.
  const document = saved ? undefined : await openDocument(await specification.document())
  // The wanted dialect goes before that of the design, and MySQL comes last: asked for "oracle"
  // over a design for "sqlserver" it is "oracle", and without the wish "sqlserver".
  return {
    ...modelOf(document, saved?.plan),
    dialectId: given ?? saved?.dialect ?? 'mysql',
    origin: originOf(saved, text) + trouble,
  }
}

/** The part of it that the agent wants. */
async function modelFor(args: JsonObject, context: ToolContext): Promise<Model> {
  const model = await wholeModel(args, context)
  if (args.tables === undefined) return model
  const { entities, leftOut } = model
  // Names are compared by their tableKey on both sides, so what that function treats as equal also
  // matches here. A table is found by its table name or by the name of its entity.
  const names = new Set(listOf(args.tables).map((name) => tableKey(String(name))))
  const found = entities.filter(
    ({ name, tableName }) => names.has(tableKey(tableName)) || names.has(tableKey(name)),
  )
  // One match is enough: names that fit nothing are then passed over without a word. If none fits,
  // the error lists the tables there are, clipped so that a large model does not flood the answer.
  if (found.length > 0) {
    const others = entities.filter((entity) => !found.includes(entity))
    // The tables not asked for are moved and not dropped. Of A, B and C with only B wanted,
    // entities is B and leftOut begins with A and C, before those left out already.
    return { ...model, entities: found, leftOut: [...others, ...leftOut] }
  }
  const known = clipped(entities.map(({ tableName }) => tableName).join(', '), 2000)
  throw new Error(`There are none of these tables. There are: ${known}.`)
}

async function reconcile(args: JsonObject, context: ToolContext) {
  // The origin is for the reader of the answer and no input of the comparison, so it is split off
  // here and put back at the end.
  const { origin, ...model } = await modelFor(args, context)
  const reconciliation = reconcileDataModel({
    doc: await context.specification.document(),
    ...model,
    liveTables: args.liveTables as LiveTable[] | undefined,
    liveForeignKeys: args.liveForeignKeys as LiveForeignKey[] | undefined,
  })
  return { ...reconciliation, origin }
}

export const dataModelTools: Tool[] = [
  {
    name: 'datamodel_reconcile',
    description:
      'Take the tables that the user has designed for the API, or else derive them from it, and compare them with a database. Answers an overview; name tables to get their columns, differences and proposed SQL, which is never run.',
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
        origin,
      } = await reconcile(args, context)
      // Named tables come with all their details. Without names each table is cut down to counts,
      // as the details of a whole model would fill page after page.
      if (args.tables !== undefined) {
        const { items, ...page } = pageOf(all, args.from)
        return { dialect: id, model: origin, ...page, tables: items }
      }
      // Two relationships to the same table give one name in refersTo. A table without differences
      // has no such member, which keeps the overview short.
      const overview = all.map(({ table, status, columns, relationships, diffs }) => ({
        table,
        status,
        columns: columns.length,
        refersTo: [...new Set(relationships.map(({ toTable }) => toTable))],
        ...(diffs.length > 0 && { differences: diffs.length }),
      }))
      // The page's items become "tables", and what else the page tells, such as where the next one
      // starts, stands beside them. The two lists further down have smaller rooms of their own and
      // always start at 0, whatever "from" is.
      const { items, ...page } = pageOf(overview, args.from, { room: 15_000 })
      return {
        dialect: id,
        model: origin,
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
    async run(args, context) {
      const { origin, ...reconciliation } = await reconcile(args, context)
      // The origin is part of the text that is paged, so it stands at the top of the first page
      // and its lines count for "from".
      return textPage(`${origin}\n\n${markdownReport(reconciliation)}`, args.from)
    },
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
      const { dialectId, origin, entities, leftOut } = await modelFor(args, context)
      // The script gets the tables left out as well, among them those that the agent did not name.
      const options = { sampleRows: args.sampleRows as number | undefined, leftOut }
      const { sql } = deploymentScript(dialectId, entities, options)
      // The origin can hold the text of an error with line breaks. Only the first line would be an
      // SQL comment, and the rest would be read as statements.
      return textPage(`-- ${onOneLine(origin)}\n${sql}`, args.from)
    },
  },
]
