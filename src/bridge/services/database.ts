import type {
  LiveColumn,
  LiveForeignKey,
  LiveIndex,
  LiveTableName,
} from '../../datamodel/core/live/live-table'
import type { DialectId } from '../../datamodel/core/sql/dialects'
import type { Answer } from '../answers'
import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

/** How to reach a database. Its password never leaves the host. */
export interface DatabaseProfile {
  id: string
  name: string
  /** MySQL also stands for MariaDB and TiDB. */
  dialect: DialectId
  host: string
  /** That of the dialect where absent. */
  port?: number
  user?: string
  /** The name of the service, for Oracle. */
  database?: string
  /** "auto" asks for encryption from every server but one on this machine. */
  tls?: 'auto' | 'required'
  trustServerCertificate?: boolean
  /** Of the certificate authority, as PEM. */
  caPath?: string
  /** The folder of Oracle's wallet. */
  walletLocation?: string
}

/** What to test or save: without an id a new one; without a password the stored one holds. */
export interface ProfileWithPassword extends Omit<DatabaseProfile, 'id'> {
  id?: string
  password?: string
}

/** The values of a row by column, as people and models read them. */
export type LiveRow = Record<string, string | number | boolean | null>

export interface DatabaseRequests {
  'database:drivers': () => Answer<{ drivers: DialectId[] }>
  'database:test': (ask: { profile: ProfileWithPassword }) => Answer<{ serverVersion: string }>
  /** Whether the system's key store protects the passwords; else it is the rights of a file. */
  'database:vault': () => Answer<{ isInKeyStore: boolean }>
  'database:profiles:list': () => Answer<{ profiles: DatabaseProfile[] }>
  'database:profiles:save': (ask: { profile: ProfileWithPassword }) => Answer<{ profile: DatabaseProfile }>
  'database:profiles:delete': (ask: { id: string }) => Answer
  'database:tables:list': (ask: { profileId: string }) => Answer<{
    tables: LiveTableName[]
    /** The qualified names of the views beside them. */
    views?: string[]
  }>
  /** `table` is the qualified name, here and below. */
  'database:tables:columns': (ask: { profileId: string; table: string }) => Answer<{ columns: LiveColumn[] }>
  'database:tables:foreign-keys': (ask: { profileId: string }) => Answer<{ foreignKeys: LiveForeignKey[] }>
  'database:tables:indexes': (ask: { profileId: string }) => Answer<{ indexes: LiveIndex[] }>
  'database:tables:sample': (ask: { profileId: string; table: string; limit?: number }) => Answer<{
    rows: LiveRow[]
  }>
  /** One SELECT. */
  'database:query': (ask: { profileId: string; sql: string }) => Answer<{
    rows: LiveRow[]
    /** In the order of the SELECT. */
    columnsOut: string[]
    /** Those that show secrets, whatever they are called here. */
    secretColumns: string[]
    rowCount: number
    /** The most rows that an answer holds. */
    capped: number
  }>
}

export function databaseApi(line: Line) {
  const { invoker } = operationsOver<DatabaseRequests>(line)
  return {
    drivers: invoker('database:drivers'),
    testConnection: invoker('database:test', field('profile')<ProfileWithPassword>),
    vault: invoker('database:vault'),
    listProfiles: invoker('database:profiles:list'),
    saveProfile: invoker('database:profiles:save', field('profile')<ProfileWithPassword>),
    deleteProfile: invoker('database:profiles:delete', field('id')<string>),
    listTables: invoker('database:tables:list', field('profileId')<string>),
    tableColumns: invoker('database:tables:columns', (profileId: string, table: string) => ({
      profileId,
      table,
    })),
    listForeignKeys: invoker('database:tables:foreign-keys', field('profileId')<string>),
    listIndexes: invoker('database:tables:indexes', field('profileId')<string>),
    tableSample: invoker('database:tables:sample', (profileId: string, table: string, limit?: number) => ({
      profileId,
      table,
      limit,
    })),
    query: invoker('database:query', (profileId: string, sql: string) => ({ profileId, sql })),
  }
}
