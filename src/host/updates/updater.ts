import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../../base/error-text'
import type { UpdateState } from '../../bridge/services/auto-update'
import { withinTime } from '../abort-signals'
import type { Installation } from '../installation'
import { type Ask, askAsSet } from '../network/ask-as-set'
import { failureText } from '../network/failure-text'
import { readIfThere } from '../read-if-there'
import { writeWhole } from '../write-whole'
import { isNewer, type Release, readFeed } from './feed'
import { addVersion, canUpdate, downloadPackage, faultOf, markInUse, removeOldVersions } from './package'

/** What a program needs to be able to replace itself. */
export interface UpdateSource extends Installation {
  /** The feed's address. */
  feed: string
  /** The key that its packages are signed with. */
  publicKey: string
}

export interface UpdaterOptions {
  currentVersion: string
  /** The user's data folder: choices and downloads lie there. */
  folder: string
  source?: UpdateSource
  /** Nobody would start it again after it has ended. */
  staysDown?: boolean
  announce(state: UpdateState): void
}

type Stage = Pick<UpdateState, 'status' | 'progress' | 'error'>
/** Beside what the user chose: the version that could not be put in place when the program ended. */
type Choices = UpdateState['settings'] & { skipped?: string; notInstalled?: string }

const feedPatienceMs = 15_000
const progressEveryMs = 200

/** Finds, fetches and installs new versions, and tells every step. */
export class Updater {
  #choices: Choices = { autoCheckEnabled: true, autoDownloadEnabled: false, channel: 'stable' }
  #stage: Stage = { status: 'unsupported' }
  /** Only where an update can be installed. */
  #source?: UpdateSource
  /** The version on offer. */
  #release?: Release
  #isInPlace = false
  /** A check or a download; there is never more than one. */
  #work?: { stop: AbortController; done: Promise<UpdateState> }

  readonly #ask: Ask

  constructor(private readonly options: UpdaterOptions) {
    this.#ask = askAsSet(options.folder)
  }

  get state(): UpdateState {
    const { skipped, notInstalled, ...settings } = this.#choices
    return {
      ...this.#stage,
      currentVersion: this.options.currentVersion,
      version: this.#release?.version,
      releaseNotes: this.#release?.notes,
      staysDown: this.options.staysDown,
      settings,
    }
  }

  async start(): Promise<void> {
    const { source } = this.options
    if (!source || !(await canUpdate(source.folder))) return
    await this.stayInUse()
    await removeOldVersions(source.folder, source.running)
    this.#source = source
    try {
      Object.assign(this.#choices, JSON.parse((await readIfThere(this.#file('updates.json'))) ?? '{}'))
    } catch (error) {
      console.warn(`[updates] The user's choices could not be read. ${errorText(error)}`)
    }
    await rm(this.#file('updates'), { recursive: true, force: true })
    const { notInstalled } = this.#choices
    if (!notInstalled) return void this.#show({ status: 'idle' })
    this.#show(failed('install_failed', `Version ${notInstalled} could not be put in place.`))
    await this.choose({ notInstalled: undefined })
  }

  /** Other runs of the program remove what nobody uses. */
  async stayInUse(): Promise<void> {
    const { source } = this.options
    if (source) await markInUse(source.folder, source.running)
  }

  /** Looks for a newer version; settles once the answer is known. */
  async check(): Promise<UpdateState> {
    const source = this.#source
    const { currentVersion } = this.options
    if (!source || this.#work || this.#stage.status === 'ready') return this.state
    const state = await this.#run({ status: 'checking' }, async (signal) => {
      const patience = withinTime(signal, feedPatienceMs)
      try {
        const release = await readFeed(source.feed, this.#choices.channel, {
          ask: this.#ask,
          signal: patience,
        })
        const offers = isNewer(release.version, currentVersion) && release.version !== this.#choices.skipped
        this.#release = offers ? release : undefined
      } catch (error) {
        if (!signal.aborted) return failed('feed_unavailable', error)
      }
      return { status: this.#release ? 'available' : 'idle' }
    })
    return this.#choices.autoDownloadEnabled ? this.download() : state
  }

  /** Answers at once; the progress and the end are announced. */
  download(): UpdateState {
    const source = this.#source
    const release = this.#release
    if (!source || !release || this.#work || this.#stage.status === 'ready') return this.state
    const path = this.#package(release)
    const total = release.size
    const progress = { percent: 0, transferred: 0, total, bytesPerSecond: 0, etaSeconds: 0 }
    let told = 0
    void this.#run({ status: 'downloading', progress }, async (signal) => {
      try {
        await downloadPackage(release, path, { ask: this.#ask, signal }, (progress) => {
          if (performance.now() - told < progressEveryMs) return
          told = performance.now()
          this.#show({ status: 'downloading', progress })
        })
        const fault = await faultOf(path, release, source.publicKey)
        if (!fault) return { status: 'ready' }
        await rm(path, { force: true })
        return failed(fault, `A downloaded update is ${fault.replace('_', ' ')}, and has been removed.`)
      } catch (error) {
        await rm(path, { force: true })
        return signal.aborted ? { status: 'available' } : failed('download_failed', error)
      }
    })
    return this.state
  }

  async cancel(): Promise<UpdateState> {
    this.#work?.stop.abort()
    await this.#work?.done
    return this.state
  }

  async choose(change: Partial<Choices>): Promise<UpdateState> {
    Object.assign(this.#choices, change)
    await writeWhole(this.#file('updates.json'), JSON.stringify(this.#choices))
    const outdated = change.channel || change.skipped === this.#release?.version
    if (outdated && !this.#work && this.#release && this.#stage.status !== 'ready') {
      this.#release = undefined
      return this.#show({ status: 'idle' })
    }
    return this.#show(this.#stage)
  }

  /** Puts a downloaded version beside the one that runs; the next start takes it. */
  async install(): Promise<UpdateState> {
    const source = this.#source
    if (!source || !this.#release || this.#stage.status !== 'ready' || this.#isInPlace) return this.state
    const path = this.#package(this.#release)
    try {
      // Checked again: the file has lain on the disk since.
      const fault = await faultOf(path, this.#release, source.publicKey)
      if (fault) return this.#show(failed(fault, 'The downloaded update has been changed.'))
      await addVersion(source.folder, this.#release.version, path)
      this.#isInPlace = true
    } catch (error) {
      this.#show(failed('install_failed', error))
    }
    return this.state
  }

  /** Installs what waits for it. Nobody is there to hear of a failure: the next start tells it. */
  async end(): Promise<void> {
    await this.cancel()
    const { error } = this.#stage.status === 'ready' ? await this.install() : {}
    if (error) await this.choose({ notInstalled: this.#release?.version })
  }

  #run(stage: Stage, job: (signal: AbortSignal) => Promise<Stage>): Promise<UpdateState> {
    const stop = new AbortController()
    this.#show(stage)
    const done = job(stop.signal).then((next) => {
      this.#work = undefined
      return this.#show(next)
    })
    this.#work = { stop, done }
    return done
  }

  #show(stage: Stage): UpdateState {
    this.#stage = stage
    this.options.announce(this.state)
    return this.state
  }

  #file = (name: string) => join(this.options.folder, name)

  #package = ({ sha512 }: Release) =>
    join(this.#file('updates'), `${sha512.replace(/\W/g, '').slice(0, 32)}.tgz`)
}

function failed(code: string, cause: unknown): Stage {
  console.warn(`[updates] ${failureText(cause)}`)
  return { status: 'error', error: { code, retryable: code !== 'not_genuine' } }
}
