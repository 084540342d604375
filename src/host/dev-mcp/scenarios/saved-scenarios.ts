/*
 * Keeps scenarios as JSON files in a folder for each document, named by hashes of the document's
 * path and of the scenario's name. Saving, reading and deleting compute the same file name from
 * the scenario's name, so none of them needs an index; listing reads the whole folder. Nothing is
 * held in memory, so what another process saves shows with the next call.
 */
import { createHash } from 'node:crypto'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ScenarioDefinition } from '../../../scenario/model/plan/scenario-plan'
import { readIfThere } from '../../read-if-there'
import { writeWhole } from '../../write-whole'

interface SavedScenario {
  /**
   * Stored within the file because its hashed file name can't be turned back into it.
   */
  name: string
  updatedAt: string
  scenario: ScenarioDefinition
}

/**
 * A name may hold slashes or be very long; as 32 hexadecimal digits it fits any file system and
 * adds no folders.
 */
const fileNameFor = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 32)

/** The scenarios that agents have saved for a document, each in a file of its own: several agents may work at once. */
export class SavedScenarios {
  readonly #folder: string

  /** @param folder of the user's data */
  constructor(folder: string, specPath: string) {
    this.#folder = join(folder, 'scenarios', fileNameFor(specPath))
  }

  async save(name: string, scenario: ScenarioDefinition): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    // Saving under a name that exists replaces that scenario.
    const saved: SavedScenario = { name, updatedAt: new Date().toISOString(), scenario }
    await writeWhole(this.#pathOf(name), `${JSON.stringify(saved, null, 2)}\n`)
  }

  async read(name: string): Promise<ScenarioDefinition> {
    const text = await readIfThere(this.#pathOf(name))
    if (text === null) throw new Error(`There is no scenario "${name}". list_scenarios knows them all.`)
    return (JSON.parse(text) as SavedScenario).scenario
  }

  /** Last changed first. */
  async list(): Promise<SavedScenario[]> {
    const files = await readdir(this.#folder).catch((error) => {
      // The folder comes with the first save; until then the list is empty. Other failures are
      // passed on.
      if (error.code === 'ENOENT') return []
      throw error
    })
    const texts = files
      .filter((file) => /^[\da-f]+\.json$/.test(file))
      .map((file) => readIfThere(join(this.#folder, file)))
    // A file that was deleted after the folder was read gives null and is left out.
    const saved = (await Promise.all(texts)).flatMap((text) =>
      text ? [JSON.parse(text) as SavedScenario] : [],
    )
    // ISO times in UTC have one length, so comparing them as text orders them by time.
    return saved.sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
  }

  async delete(name: string): Promise<void> {
    // Lets an unknown name fail with the same message as reading, since the forced removal below
    // would pass over a missing file silently.
    await this.read(name)
    await rm(this.#pathOf(name), { force: true })
  }

  #pathOf(name: string): string {
    return join(this.#folder, `${fileNameFor(name)}.json`)
  }
}
