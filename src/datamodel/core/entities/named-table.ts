import { isRecord, recordOf } from '../../../base/record'
import { type OpenApiDocument, ownMember, type Schema } from '../../../openapi/document'
import { valueAt } from '../../../openapi/json-pointer'
import { schemaHome } from '../../../openapi/schema-home'
import { defaultTableName, withoutEmoji } from './naming'

/**
 * The document in which a schema names its table, for colleagues and other programs; an empty name gives it the usual
 * one. Nothing where the table has no schema of its own, or that stands in another file.
 */
export function withNamedTable(
  document: OpenApiDocument,
  entityId: string,
  typed: string,
): OpenApiDocument | undefined {
  const name = entityId.startsWith('schema:') ? entityId.slice('schema:'.length) : ''
  const home = schemaHome(document)
  const schemas = valueAt(document, home)
  const schema = ownMember(schemas, name)
  if (!isRecord(schema) || '$ref' in schema) return undefined
  const { 'x-table-name': before, ...rest } = schema
  const tableName = withoutEmoji(typed.trim())
  const isUsual = !tableName || (before === undefined && tableName === defaultTableName(name))
  const named = isUsual ? rest : { ...schema, 'x-table-name': tableName }
  const changed = { ...recordOf(schemas), [name]: named } as Record<string, Schema>
  return home.length === 1
    ? { ...document, definitions: changed }
    : { ...document, components: { ...document.components, schemas: changed } }
}
