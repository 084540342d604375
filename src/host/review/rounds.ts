import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rename, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, gzip } from 'node:zlib'
import { lostBeginning, type ReviewRound } from '../../review/model/records'
import { readIfThere } from '../read-if-there'
import { writeWhole } from '../write-whole'
import { hasBaseline, readBaseline, removeBaseline, writeBaseline } from './baseline'
import type { Changes } from './changes'
import { type CodeState, type FileList, stateWith } from './code-state'
import { reviewFolder } from './review-folder'

/** What a round is compared against. */
export interface Baseline {
  id: string
  at: string
}

export interface EndedRound extends Changes {
  baseline: Baseline
  revision: string
}

interface Stored {
  version: 1
  root: string
  /** Tells the project's folder from others, also under another name. Missing where an earlier version has written. */
  folder?: string
  /** The name that the folder had before. */
  formerRoot?: string
  baseline: Baseline
  rounds: ReviewRound[]
}

const compressed = promisify(gzip)
const plain = promisify(gunzip)

/** The rounds of one project. */
export class Rounds {
  #state: CodeState | undefined

  private constructor(
    private readonly folder: string,
    private stored: Stored,
  ) {}

  /** @param first the code that the first round of a project begins with */
  static async of(
    home: string,
    root: string,
    first: () => Promise<{ state: CodeState; at: string }>,
  ): Promise<Rounds> {
    const folder = reviewFolder(home, root)
    const known = await Rounds.known(home, root)
    if (known) return known
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const { state, at } = await first()
    const baseline = { id: randomUUID(), at }
    const stored: Stored = { version: 1, root, folder: await signOf(root), baseline, rounds: [] }
    const rounds = new Rounds(folder, stored)
    await writeBaseline(folder, rounds.baseline.id, state)
    await rounds.#save()
    return rounds
  }

  /** Undefined for a project that was never reviewed. */
  static async known(home: string, root: string): Promise<Rounds | undefined> {
    const folder = reviewFolder(home, root)
    const stored = (await storedIn(folder)) ?? (await Rounds.#takenOver(home, root))
    if (!stored) return undefined
    const rounds = new Rounds(folder, stored)
    const sign = await signOf(root)
    if (stored.folder !== sign || stored.root !== root) {
      rounds.stored = { ...stored, root, folder: sign }
      await rounds.#save()
    }
    return rounds
  }

  /** Whoever renames a project's folder, or moves it, goes on where he was. */
  static async #takenOver(home: string, root: string): Promise<Stored | undefined> {
    const sign = await signOf(root)
    const folders = dirname(reviewFolder(home, root))
    for (const name of await readdir(folders).catch(() => [])) {
      // One that can't be read belongs to nobody here.
      const stored = await storedIn(join(folders, name)).catch(() => undefined)
      if (!sign || stored?.folder !== sign || (await signOf(stored.root)) === sign) continue
      await rename(join(folders, name), reviewFolder(home, root))
      return { ...stored, formerRoot: stored.root }
    }
    return undefined
  }

  get formerRoot(): string | undefined {
    return this.stored.formerRoot
  }

  get baseline(): Baseline {
    return this.stored.baseline
  }

  /** The ended ones, oldest first. */
  get ended(): ReviewRound[] {
    return this.stored.rounds
  }

  async baselineState(): Promise<CodeState> {
    if (await this.isLost()) throw new Error(lostBeginning)
    this.#state ??= await readBaseline(this.folder, this.baseline.id)
    return this.#state
  }

  /** Somebody has tidied up the data folder. Nothing can be compared with what this round began with. */
  isLost = async () => !this.#state && !(await hasBaseline(this.folder, this.baseline.id))

  async read(id: string): Promise<EndedRound> {
    if (!this.ended.some((round) => round.id === id)) throw new Error('This round is no longer there.')
    const data = await plain(await readFile(this.#fileOf(id)))
    return JSON.parse(data.toString()) as EndedRound
  }

  /**
   * Ends the round, and begins the next with the code that it led to. One that has changed nothing leaves no trace.
   *
   * @param files all of them, as they are now
   */
  async end(round: Omit<EndedRound, 'baseline'>, files: FileList): Promise<void> {
    const last = this.baseline
    // What was reviewed is kept, not what somebody has written since.
    const texts = new Map(round.changes.map(({ path, after }) => [path, after]))
    const now = stateWith(await this.baselineState(), files, texts)
    const rounds = [...this.ended]
    const count = round.changes.length + round.omitted.length
    if (count > 0) {
      const id = randomUUID()
      await writeWhole(this.#fileOf(id), await compressed(JSON.stringify({ ...round, baseline: last })))
      rounds.push({ id, endedAt: new Date().toISOString(), count })
    }
    await this.begin(now, rounds, last.id)
  }

  /** @param known an earlier beginning, whose texts are taken over */
  async begin(state: CodeState, ended = this.ended, known?: string): Promise<void> {
    const last = this.baseline
    const baseline = { id: randomUUID(), at: new Date().toISOString() }
    await writeBaseline(this.folder, baseline.id, state, known)
    this.stored = { ...this.stored, baseline, rounds: ended }
    this.#state = undefined
    // A crash before this line leaves the old round as it was.
    await this.#save()
    await removeBaseline(this.folder, last.id)
  }

  #fileOf = (id: string) => join(this.folder, `round-${id}.json.gz`)

  #save = () => writeWhole(join(this.folder, 'rounds.json'), `${JSON.stringify(this.stored, null, 2)}\n`)
}

async function storedIn(folder: string): Promise<Stored | undefined> {
  const text = await readIfThere(join(folder, 'rounds.json'))
  return text === null ? undefined : (JSON.parse(text) as Stored)
}

/** What stays with a folder when it is renamed; undefined where there is none. */
const signOf = (folder: string): Promise<string | undefined> =>
  stat(folder, { bigint: true }).then(
    ({ dev, ino, birthtimeNs }) => [dev, ino, birthtimeNs].join(),
    () => undefined,
  )
