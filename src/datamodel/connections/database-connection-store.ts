/*
 * Keeps the saved profiles, the one open connection and what was read through it in a zustand
 * store. Connecting and disconnecting replace two tokens held outside the state, `connection` and
 * `context`. A read remembers the token it started with and drops its answer if that token has
 * been replaced meanwhile. Columns, samples and foreign keys are fetched on demand once the status
 * is 'connected', and the text for the assistant is composed from columns and sample rows.
 */
import { create } from 'zustand'
import type { DatabaseProfile, LiveRow, ProfileWithPassword } from '../../bridge/services/database'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'
import {
  findLiveTable,
  type LiveColumn,
  type LiveForeignKey,
  type LiveTableName,
  qualifiedTableName,
} from '../core/live/live-table'
import { defaultDatabasePort } from '../core/sql/dialects'
import { getDatabaseApi } from './database-api'
import { databaseErrorMessage } from './database-error-message'
import { liveContextBlock, liveContextText, mostContextRows } from './live-context'

/**
 * The success branch declares `error` as undefined so that callers can read it without testing
 * `ok` first.
 */
type Outcome<Fields = unknown> = ({ ok: true; error?: undefined } & Fields) | { ok: false; error: string }

/** What has been read of a database; its maps go by the tables' qualified names. */
interface Catalogue {
  remoteTables: LiveTableName[]
  remoteViews: string[]
  /**
   * A key with the value undefined marks a read that failed. `ensureColumns` tests with `has`, so
   * such a table is not asked for again unless forced.
   */
  columnsByTable: ReadonlyMap<string, LiveColumn[] | undefined>
  /** Empty after a success, as with `sampleErrors`. */
  columnErrors: ReadonlyMap<string, string>
  /**
   * Empty until `ensureForeignKeys` is called; connecting does not fetch them.
   */
  remoteForeignKeys: LiveForeignKey[]
  /**
   * Holds successful reads only, so a failed sample is tried again on the next call, unlike failed
   * columns.
   */
  samplesByTable: ReadonlyMap<string, LiveRow[]>
  sampleErrors: ReadonlyMap<string, string>
  /** What the assistant is told; built once for each connection. */
  aiContextSnapshot: string
  aiContextLoading: boolean
}

interface DatabaseConnectionStore extends Catalogue {
  profiles: DatabaseProfile[]
  /** Of the connection that is open or was last tried. */
  activeProfileId: string | null
  /** Whether the assistant may see the tables of the connected database, and what their rows look like. */
  aiContextEnabled: boolean
  /**
   * A failed `refresh` also leads to 'error', and from then on `connected()` yields nothing until
   * a new `connect` succeeds.
   */
  status: 'idle' | 'connecting' | 'connected' | 'error'
  error: string
  activeProfile: () => DatabaseProfile | undefined
  hydrate: () => Promise<void>
  saveProfile: (profile: ProfileWithPassword) => Promise<Outcome<{ profile: DatabaseProfile }>>
  deleteProfile: (id: string) => Promise<Outcome>
  /** Without an id the last one again. */
  connect: (profileId?: string) => Promise<Outcome>
  disconnect: () => void
  setAiContextEnabled: (on: boolean) => void
  /** Reads the list of tables anew, and this one: somebody may have changed them. */
  refresh: (table?: LiveTableName) => Promise<void>
  ensureColumns: (table: LiveTableName, force?: boolean) => Promise<LiveColumn[] | undefined>
  ensureForeignKeys: () => Promise<LiveForeignKey[]>
  loadSample: (table: LiveTableName, limit?: number, force?: boolean) => Promise<LiveRow[] | undefined>
  /** The tables named come first. */
  ensureAiContext: (preferredTables?: readonly string[]) => Promise<string>
}

const activeProfileKey = 'korrindal:database:active-profile'
const aiContextKey = 'korrindal:database:ai-context'
const unavailable = 'Database bridge is unavailable (desktop app only).'
const mostContextTables = 20

/**
 * These maps are shared by each state that is reset with this object, so they must not be written
 * in place; `withEntry` copies them instead.
 */
const nothingRead: Catalogue = {
  remoteTables: [],
  remoteViews: [],
  columnsByTable: new Map(),
  columnErrors: new Map(),
  remoteForeignKeys: [],
  samplesByTable: new Map(),
  sampleErrors: new Map(),
  aiContextSnapshot: '',
  aiContextLoading: false,
}

/**
 * The new map also gives subscribers that compare by identity something to notice.
 */
const withEntry = <Value>(map: ReadonlyMap<string, Value>, key: string, value: Value) =>
  new Map(map).set(key, value)

export const useDatabaseConnectionStore = create<DatabaseConnectionStore>()((set, get) => {
  /** Another object with each connection: what an older one asked for comes too late. */
  let connection = { columnReads: new Map<string, Promise<LiveColumn[] | undefined>>() }
  /** Another one with each connection and each turn of the assistant's switch. */
  let context = {}

  // Makes the reads under way stale but leaves the state alone; callers reset that themselves
  // right afterwards.
  const startOver = () => {
    connection = { columnReads: new Map() }
    context = {}
    return connection
  }

  /** The host and the profile to ask, while there is a connection. */
  const connected = () => {
    const { activeProfileId, status } = get()
    const api = getDatabaseApi()
    return api && activeProfileId !== null && status === 'connected' ? { api, activeProfileId } : undefined
  }

  // A rejected request becomes an answer without columns, so callers that share this promise see
  // undefined and the reason lands in `columnErrors`.
  async function readColumns(
    { api, activeProfileId }: NonNullable<ReturnType<typeof connected>>,
    key: string,
  ): Promise<LiveColumn[] | undefined> {
    const mine = connection
    const answer = await api
      .tableColumns(activeProfileId, key)
      .catch((error: unknown) => ({ columns: undefined, error }))
    // Taken out of the map it was put into, even when stale. If it stayed, a forced read would
    // join this finished promise instead of asking again. The await above lets `ensureColumns`
    // store the promise first.
    mine.columnReads.delete(key)
    if (mine !== connection) return
    const { columns } = answer
    const error = columns ? '' : databaseErrorMessage(answer.error || 'Failed to read live columns.')
    set(({ columnsByTable, columnErrors }) => ({
      columnsByTable: withEntry(columnsByTable, key, columns),
      columnErrors: withEntry(columnErrors, key, error),
    }))
    return columns
  }

  return {
    ...nothingRead,
    profiles: [],
    activeProfileId: forgivingStorage.getItem(activeProfileKey),
    aiContextEnabled: forgivingStorage.getItem(aiContextKey) === '1',
    status: 'idle',
    error: '',

    // Undefined while an id restored from storage has no loaded profile yet, that is before
    // `hydrate`.
    activeProfile: () => get().profiles.find(({ id }) => id === get().activeProfileId),

    async hydrate() {
      const api = getDatabaseApi()
      if (!api) return
      const { success, profiles = [], error } = await api.listProfiles()
      // Connections that could not be read are not gone.
      set(success ? { profiles } : { error: databaseErrorMessage(error) })
    },

    async saveProfile(given) {
      const api = getDatabaseApi()
      if (!api) return { ok: false, error: unavailable }
      // A port of 0 counts as missing here and gets the default of the dialect.
      const port = given.port || defaultDatabasePort(given.dialect)
      const { profile, error } = await api.saveProfile({ ...given, port })
      // The list is read again after a failed save too; the outcome depends on the answer to the
      // save alone.
      await get().hydrate()
      return profile ? { ok: true, profile } : { ok: false, error: error || 'Failed to save the connection.' }
    },

    async deleteProfile(id) {
      const api = getDatabaseApi()
      if (!api) return { ok: false, error: 'Database bridge is unavailable.' }
      const { success, error } = await api.deleteProfile(id)
      if (!success) return { ok: false, error: error || 'Failed to delete.' }
      // Comes before the reload, so that the active id does not point to a profile that has left
      // the list.
      if (get().activeProfileId === id) get().disconnect()
      await get().hydrate()
      return { ok: true }
    },

    async connect(profileId = get().activeProfileId ?? undefined) {
      const api = getDatabaseApi()
      if (!api) return { ok: false, error: unavailable }
      if (!profileId) return { ok: false, error: 'Select a database connection first.' }
      // Stands after the checks: a call refused there leaves the open connection untouched. From
      // here on the latest call wins, and an earlier one still waiting ends with 'Connection
      // changed.'
      const mine = startOver()
      set({ ...nothingRead, status: 'connecting', activeProfileId: profileId, error: '' })
      try {
        const { success, tables, views = [], error } = await api.listTables(profileId)
        if (mine !== connection) return { ok: false, error: 'Connection changed.' }
        // Thrown into the catch below, so that a refusal and a rejected call end in the same way.
        if (!success) throw new Error(error || 'Failed to list tables.')
        // Stored after success only; a failed attempt leaves the id that was remembered before.
        forgivingStorage.setItem(activeProfileKey, profileId)
        set({ ...nothingRead, status: 'connected', remoteTables: tables ?? [], remoteViews: views })
        return { ok: true }
      } catch (error) {
        const message = databaseErrorMessage(error)
        // When a newer attempt has begun, the state belongs to it, and the message goes to the
        // caller alone.
        if (mine === connection) set({ status: 'error', error: message })
        return { ok: false, error: message }
      }
    },

    disconnect() {
      startOver()
      forgivingStorage.removeItem(activeProfileKey)
      set({ ...nothingRead, activeProfileId: null, status: 'idle' })
    },

    setAiContextEnabled(on) {
      // A text being built stops at its next check, while column reads go on, since `connection`
      // stays the same.
      context = {}
      if (on) forgivingStorage.setItem(aiContextKey, '1')
      else forgivingStorage.removeItem(aiContextKey)
      // The loading flag is cleared here because an abandoned build returns without touching it.
      set({ aiContextEnabled: on, aiContextSnapshot: '', aiContextLoading: false })
    },

    async refresh(table) {
      const source = connected()
      if (!source) return
      const mine = connection
      const { tables, views, error } = await source.api
        .listTables(source.activeProfileId)
        .catch((error: unknown) => ({ tables: undefined, views: undefined, error }))
      if (mine !== connection) return
      if (!tables) return set({ status: 'error', error: databaseErrorMessage(error) })
      const listed = { remoteTables: tables, remoteViews: views ?? [] }
      const isIt = (other: LiveTableName) => table && qualifiedTableName(other) === qualifiedTableName(table)
      // Without a table, or when it is gone from the new list, all that was read is dropped,
      // foreign keys and the assistant's text included.
      if (!table || !tables.some(isIt)) return set({ ...nothingRead, ...listed })
      // What was known of it stays until the answers are there.
      set(listed)
      // Both are forced, as the stored answers would be returned otherwise.
      await Promise.all([get().ensureColumns(table, true), get().loadSample(table, 20, true)])
    },

    async ensureColumns(table, force = false) {
      const source = connected()
      if (!source) return
      const key = qualifiedTableName(table)
      const { columnsByTable } = get()
      if (columnsByTable.has(key) && !force) return columnsByTable.get(key)
      // Calls for the same table share one request, even forced ones. Nothing is awaited between
      // this look-up and the `set` below, so no second read can slip in.
      const read = connection.columnReads.get(key) ?? readColumns(source, key)
      connection.columnReads.set(key, read)
      return read
    },

    async ensureForeignKeys() {
      const source = connected()
      if (!source) return []
      const mine = connection
      const known = get().remoteForeignKeys
      const answer = await source.api.listForeignKeys(source.activeProfileId).catch(() => undefined)
      if (mine !== connection) return []
      // A failed request keeps the list known before and reports no error.
      if (!answer?.foreignKeys) return known
      set({ remoteForeignKeys: answer.foreignKeys })
      return answer.foreignKeys
    },

    async loadSample(table, limit = 20, force = false) {
      const source = connected()
      if (!source) return
      const mine = connection
      const key = qualifiedTableName(table)
      const known = get().samplesByTable.get(key)
      // Stored rows answer the call whatever limit they were read with.
      if (known && !force) return known
      const answer = await source.api
        .tableSample(source.activeProfileId, key, limit)
        .catch((error: unknown) => ({ rows: undefined, error }))
      if (mine !== connection) return
      const { rows } = answer
      const error = rows ? '' : databaseErrorMessage(answer.error || 'Failed to read sample rows.')
      // After a failure the older rows stay next to the new error; after a success the error
      // becomes an empty text.
      set(({ samplesByTable, sampleErrors }) => ({
        samplesByTable: rows ? withEntry(samplesByTable, key, rows) : samplesByTable,
        sampleErrors: withEntry(sampleErrors, key, error),
      }))
      return rows
    },

    async ensureAiContext(preferredTables = []) {
      const source = connected()
      const { aiContextEnabled, aiContextSnapshot, remoteTables, samplesByTable } = get()
      if (!source || !aiContextEnabled) return ''
      // An empty text does not count as built, so the next call tries again.
      if (aiContextSnapshot) return aiContextSnapshot
      const mine = context
      set({ aiContextLoading: true })
      // A name that matches no table becomes an empty list, which `flat()` removes.
      const preferred = preferredTables.map((name) => findLiveTable(remoteTables, name) ?? [])
      // The cut comes after the preferred tables were put in front, so that they are the last to
      // fall out.
      const chosen = [...new Set([...preferred.flat(), ...remoteTables])].slice(0, mostContextTables)
      try {
        const blocks: string[] = []
        for (const table of chosen) {
          const columns = await get().ensureColumns(table)
          // Checked after each await: the connection or the switch may have changed while waiting.
          if (mine !== context) return ''
          const key = qualifiedTableName(table)
          // Rows fetched here are not stored. Otherwise `loadSample` would take these 5 for the
          // sample of up to 20 that it reads by default.
          const rows =
            samplesByTable.get(key) ??
            (await source.api.tableSample(source.activeProfileId, key, mostContextRows)).rows
          if (mine !== context) return ''
          blocks.push(liveContextBlock(table, columns, rows))
        }
        const profile = get().activeProfile()
        const name = profile?.name ?? source.activeProfileId
        const text = blocks.length > 0 ? liveContextText(profile?.dialect ?? '', name, blocks) : ''
        // Needs no check of `context`, as nothing is awaited after the last one in the loop.
        set({ aiContextSnapshot: text, aiContextLoading: false })
        return text
      } catch {
        if (mine === context) set({ aiContextLoading: false })
        return ''
      }
    },
  }
})
