import type { Answer, Opaque } from '../answers'
import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

export interface LiveTable {
  schema?: string
  name: string
  columns?: unknown[]
}

export interface LiveForeignKey {
  table: string
  column: string
  refTable: string
  refColumn: string
}

export interface DatabaseRequests {
  'database:drivers': () => Answer<{ drivers: unknown[] }>
  'database:test': (ask: { profile: Opaque }) => Answer<{ serverVersion?: string }>
  'database:profiles:list': () => Answer<{ profiles: Opaque[] }>
  'database:profiles:save': (ask: { profile: Opaque }) => Answer<{ profile: Opaque }>
  'database:profiles:delete': (ask: { id: string }) => Answer
  'database:tables:list': (ask: { profileId: string }) => Answer<{ tables: LiveTable[] }>
  'database:tables:columns': (ask: { profileId: string; table: string }) => Answer<{ columns: unknown[] }>
  'database:tables:foreign-keys': (ask: { profileId: string }) => Answer<{ foreignKeys: LiveForeignKey[] }>
  'database:tables:sample': (ask: { profileId: string; table: string; limit?: number }) => Answer<{
    rows: Opaque[]
  }>
  'database:query': (ask: { profileId: string; sql: string }) => Answer<{
    rows: Opaque[]
    columnsOut?: string[]
    rowCount?: number
    capped?: number
  }>
}

export function databaseApi(line: Line) {
  const { invoker } = operationsOver<DatabaseRequests>(line)
  return {
    drivers: invoker('database:drivers'),
    testConnection: invoker('database:test', field('profile')<Opaque>),
    listProfiles: invoker('database:profiles:list'),
    saveProfile: invoker('database:profiles:save', field('profile')<Opaque>),
    deleteProfile: invoker('database:profiles:delete', field('id')<string>),
    listTables: invoker('database:tables:list', field('profileId')<string>),
    tableColumns: invoker('database:tables:columns', (profileId: string, table: string) => ({
      profileId,
      table,
    })),
    listForeignKeys: invoker('database:tables:foreign-keys', field('profileId')<string>),
    tableSample: invoker('database:tables:sample', (profileId: string, table: string, limit?: number) => ({
      profileId,
      table,
      limit,
    })),
    query: invoker('database:query', (profileId: string, sql: string) => ({ profileId, sql })),
  }
}
