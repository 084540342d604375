import type { DialectId } from '../../../datamodel/core/sql/dialects'
import type { Login, Session } from './driver'

/** A driver is read when somebody connects with it first: most people have one kind of database, or none. */
export async function openSession(dialect: DialectId, login: Login): Promise<Session> {
  if (dialect === 'mysql') return (await import('./mysql')).openMySql(login)
  if (dialect === 'sqlserver') return (await import('./sql-server')).openSqlServer(login)
  return (await import('./oracle')).openOracle(login)
}
