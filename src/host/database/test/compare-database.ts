/*
 * Reads the tables, views, foreign keys and indexes of a running database through `LiveDatabase`
 * and reconciles them with a document, so that a test can look at the differences or take the
 * plan's SQL from them with `statementsOf`.
 */
import type { LiveTable } from '../../../datamodel/core/live/live-table'
import { reconcileDataModel } from '../../../datamodel/core/reconciliation/reconcile'
import type { Reconciliation } from '../../../datamodel/core/reconciliation/reconciliation'
import { LiveDatabase } from '../live-database'

/** A document beside a database of a server for tests. */
export async function compareDatabase(port: number, name: string, doc: unknown): Promise<Reconciliation> {
  const where = { host: '127.0.0.1', port, user: 'root', password: '', database: name }
  const database = new LiveDatabase('mysql', { ...where, isEncrypted: false, trustServerCertificate: false })
  const liveTables: LiveTable[] = []
  for (const table of await database.listTables()) {
    // Columns come from a query for each table, one after the other, and join the table's own
    // fields in a single object.
    liveTables.push({ ...table, columns: await database.columns(table.name) })
  }
  const liveViews = await database.views()
  const [liveForeignKeys, liveIndexes] = [await database.foreignKeys(), await database.indexes()]
  // By now all lists are in memory, so the reconciliation needs no connection.
  database.close()
  return reconcileDataModel({ doc, liveTables, liveViews, liveForeignKeys, liveIndexes })
}

/** What runs when somebody runs the whole plan as it is. */
export const statementsOf = ({ migrationPlan }: Reconciliation): string[] =>
  migrationPlan.flatMap(({ sql }) => sql).filter((statement) => !statement.startsWith('--'))
