/*
 * Answers the page's questions about saved connections and the databases behind them. A question
 * names a profile, whose database is opened at the first need and kept in a map for the next ones;
 * saving or deleting the profile drops it from there. Reads run through `reading`, which opens the
 * database and puts failures into words, whereas the handlers for profiles give a sentence of
 * their own for theirs.
 */
import { type DialectId, sqlDialects } from '../../datamodel/core/sql/dialects'
import { answering } from '../answering'
import type { Host } from '../host'
import { openVault } from '../vault'
import { openSession } from './drivers/open-session'
import { failureText } from './failure-text'
import { LiveDatabase, rowCap } from './live-database'
import { loginFor } from './login-for'
import { Profiles } from './profiles'

/** Reads the user's live databases, and never writes to them. */
export function serveDatabase(host: Host): void {
  const profiles = new Profiles(host.folder)
  // Holds promises rather than databases, so that questions that arrive together share one
  // opening.
  const databases = new Map<string, Promise<LiveDatabase>>()
  host.keepsSecrets(() => profiles.passwords())
  host.onShutdown(() => [...databases.keys()].forEach(forget))

  /** The next question connects anew, with what the profile says then. */
  function forget(id: string): void {
    // A database that is still opening is closed once it is there; one that failed to open has
    // nothing to close.
    databases.get(id)?.then(
      (database) => database.close(),
      () => {},
    )
    databases.delete(id)
  }

  function open(id: string): Promise<LiveDatabase> {
    const known = databases.get(id)
    if (known) return known
    const opening = profiles
      .find(id)
      .then(async (profile) => new LiveDatabase(profile.dialect, await loginFor(profile, host.folder)))
    databases.set(id, opening)
    // A failure isn't kept, so the next question tries again. Whoever waits for `opening` still
    // gets the error.
    opening.catch(() => databases.delete(id))
    return opening
  }

  const reading = <Fields>(id: string, read: (database: LiveDatabase) => Promise<Fields>) =>
    explaining(async () => read(await open(id)))

  host.handle('database:drivers', () =>
    answering(() => ({ drivers: Object.keys(sqlDialects) as DialectId[] })),
  )

  host.handle('database:test', ({ profile }) =>
    explaining(async () => {
      // The page doesn't get stored passwords back, so an empty one for a known id means the
      // stored one.
      const password = profile.password || (profile.id && (await profiles.find(profile.id)).password)
      const session = await openSession(
        profile.dialect,
        await loginFor({ ...profile, password: password || undefined }, host.folder),
      )
      session.close()
      return { serverVersion: session.version }
    }),
  )

  host.handle('database:vault', () =>
    answering(async () => ({ isInKeyStore: (await openVault(host.folder)).isInKeyStore })),
  )

  host.handle('database:profiles:list', () =>
    answering(
      async () => ({ profiles: await profiles.list() }),
      'The database connections could not be read.',
    ),
  )

  host.handle('database:profiles:save', ({ profile }) =>
    answering(async () => {
      const saved = await profiles.save(profile)
      // Only after the save: forgotten earlier, the database could be opened again with the old
      // profile.
      forget(saved.id)
      return { profile: saved }
    }, 'The database connection could not be saved.'),
  )

  host.handle('database:profiles:delete', ({ id }) =>
    answering(async () => {
      await profiles.remove(id)
      forget(id)
    }, 'The database connection could not be deleted.'),
  )

  host.handle('database:tables:list', ({ profileId }) =>
    reading(profileId, async (database) => ({
      tables: await database.listTables(),
      views: await database.views(),
    })),
  )

  host.handle('database:tables:columns', ({ profileId, table }) =>
    reading(profileId, async (database) => ({ columns: await database.columns(table) })),
  )

  host.handle('database:tables:foreign-keys', ({ profileId }) =>
    reading(profileId, async (database) => ({ foreignKeys: await database.foreignKeys() })),
  )

  host.handle('database:tables:indexes', ({ profileId }) =>
    reading(profileId, async (database) => ({ indexes: await database.indexes() })),
  )

  // The limit becomes a whole number from 1 to `rowCap`: 2.9 gives 2, and 0 gives 1.
  host.handle('database:tables:sample', ({ profileId, table, limit = 20 }) =>
    reading(profileId, async (database) => ({
      rows: await database.sample(table, Math.min(Math.max(1, Math.trunc(limit)), rowCap)),
    })),
  )

  host.handle('database:query', ({ profileId, sql }) =>
    reading(profileId, async (database) => {
      const { columns, secretColumns, rows } = await database.query(sql)
      // `capped` is the limit itself and comes with every answer, even one with fewer rows.
      return { rows, columnsOut: columns, secretColumns, rowCount: rows.length, capped: rowCap }
    }),
  )
}

/** An answer in words that the page can turn into advice. */
const explaining = <Fields>(work: () => Promise<Fields>) =>
  answering(() =>
    work().catch((error: unknown) => {
      throw new Error(failureText(error))
    }),
  )
