import type { DialectId } from '../../../datamodel/core/sql/dialects'
import type { Login, Session } from './driver'

/** A driver is read when somebody connects with it first: most people have one kind of database, or none. */
const drivers: Record<DialectId, (login: Login) => Promise<Session>> = {
  mysql: async (login) => (await import('./mysql')).openMySql(login),
  sqlserver: async (login) => (await import('./sql-server')).openSqlServer(login),
  oracle: async (login) => (await import('./oracle')).openOracle(login),
}

export async function openSession(dialect: DialectId, login: Login): Promise<Session> {
  // Connections are stored: a newer version of ours may know more kinds.
  if (!Object.hasOwn(drivers, dialect)) throw new Error(`There is no driver for "${dialect}" databases.`)
  return drivers[dialect](login)
}
