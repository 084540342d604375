/*
 * Keeps the user's database connections in `databases.json`, with each password sealed by the
 * vault of the same folder. Nothing is cached: every question reads the file anew, and every
 * change reads it, alters the list in memory and writes the whole of it back. Changes wait for one
 * another in a queue, while reads don't join it. Passwords come out in the clear through `find`
 * and `passwords`, whereas `list` and `save` answer without them.
 */
import { join } from 'node:path'
import { newId } from '../../base/id'
import { isRecord } from '../../base/record'
import type { DatabaseProfile, ProfileWithPassword } from '../../bridge/services/database'
import { readIfThere } from '../read-if-there'
import { openVault, type Vault } from '../vault'
import { writeWhole } from '../write-whole'

type StoredProfile = DatabaseProfile & { password?: { sealed: string } }

/** The saved connections, each with its password sealed in the user's vault. */
export class Profiles {
  readonly #folder: string
  /** Changes follow one another: each writes the whole file. */
  #lastChange: Promise<unknown> = Promise.resolve()

  constructor(folder: string) {
    this.#folder = folder
  }

  async list(): Promise<DatabaseProfile[]> {
    return (await this.#read()).map(withoutPassword)
  }

  /**
   * Rejects when the id is unknown or its password can't be unsealed; `passwords` counts on that
   * to skip such a profile.
   */
  async find(id: string): Promise<ProfileWithPassword> {
    const profile = (await this.#read()).find((candidate) => candidate.id === id)
    if (!profile) throw new Error('This connection is no longer there.')
    const { password, ...rest } = profile
    return { ...rest, password: password && unseal(password.sealed, await openVault(this.#folder)) }
  }

  /** Of all connections whose password can be read. */
  async passwords(): Promise<string[]> {
    const found = await Promise.allSettled((await this.#read()).map(({ id }) => this.find(id)))
    return found.flatMap((each) => (each.status === 'fulfilled' ? [each.value.password ?? ''] : []))
  }

  save({ password, ...profile }: ProfileWithPassword): Promise<DatabaseProfile> {
    return this.#change(async (profiles) => {
      const known = profiles.findIndex(({ id }) => id === profile.id)
      if (profile.id && known < 0)
        throw new Error('It has been deleted meanwhile. Enter its password and save again to create it anew.')
      const saved: StoredProfile = { ...profile, id: profile.id || newId() }
      // An empty password means "as before": the sealed one is taken over unopened. For a new
      // profile `known` is -1, so there is nothing to take over.
      if (password) saved.password = { sealed: (await openVault(this.#folder)).seal(password) }
      else if (profiles[known]?.password) saved.password = profiles[known].password
      if (known < 0) profiles.push(saved)
      else profiles[known] = saved
      return withoutPassword(saved)
    })
  }

  /**
   * An id that isn't there is no error: the list is written back as it was.
   */
  remove(id: string): Promise<void> {
    return this.#change(async (profiles) => {
      const place = profiles.findIndex((profile) => profile.id === id)
      if (place >= 0) profiles.splice(place, 1)
    })
  }

  #change<Result>(change: (profiles: StoredProfile[]) => Promise<Result>): Promise<Result> {
    const changed = this.#lastChange.then(async () => {
      const profiles = await this.#read()
      // If the change throws, as `save` does for a deleted profile, nothing is written.
      const result = await change(profiles)
      await writeWhole(this.#path, `${JSON.stringify({ version: 1, profiles }, null, 2)}\n`)
      return result
    })
    // The queue goes on after a failure, which only the caller hears of through `changed`.
    this.#lastChange = changed.catch(() => {})
    return changed
  }

  get #path(): string {
    return join(this.#folder, 'databases.json')
  }

  /** A damaged file is an error: taken for an empty one, it would be overwritten next. */
  async #read(): Promise<StoredProfile[]> {
    const text = await readIfThere(this.#path)
    if (text === null) return []
    const stored: unknown = JSON.parse(text)
    if (!isRecord(stored) || !Array.isArray(stored.profiles)) throw new Error('databases.json is damaged.')
    return stored.profiles as StoredProfile[]
  }
}

const withoutPassword = ({ password, ...profile }: StoredProfile): DatabaseProfile => profile

function unseal(sealed: string, vault: Vault): string {
  try {
    return vault.unseal(sealed)
  } catch {
    // The data folder has another key than it had.
    throw new Error('The saved password can no longer be read. Edit the connection and enter it again.')
  }
}
