import { createHash } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { errorText } from '../../base/error-text'
import type { FirstChanges, WorkspaceChoice } from '../../bridge/services/quality'
import { type DeltaEntry, DeltaWriter, type Pieces } from '../../review/model/delta'
import type { KnownStates, SnapshotDelta, WorkspaceDelta } from '../../review/model/project-copy'
import type {
  FileChange,
  Omission,
  ProjectFile,
  ProjectRevision,
  ReviewScope,
  ScanProgress,
  SymbolFileEntry,
} from '../../review/model/records'
import { withRenames } from '../../review/model/renames'
import type { ReaderProgram } from '../source-reader'
import { ChangeReader, type Changes, onlyNamed } from './changes'
import { type CodeState, nothingYet, stateWith } from './code-state'
import { changedInIndexOnly } from './index-only'
import { Project } from './project'
import type { Commit } from './repository'
import { reviewFolder } from './review-folder'
import { Rounds } from './rounds'
import { SymbolReader } from './symbol-reader'
import { ProjectWatcher } from './watch-project'
import { stateByHash, stateForGit } from './working-state'

const shownRevisions = 3
/** A commit that touches more was made by a tool, and nobody reviews it as a whole. */
const mostChangesOfRevision = 300
/** The symbols of more files than somebody changes at a time would keep the texts waiting. */
const mostReadAtOnce = 50
/** More than the files that somebody writes ever need. */
const symbolsMs = 10_000

/** Characters that a page takes in within a few frames. */
const longestBeginning = 500_000

interface Opening {
  scope: ReviewScope
  onFirst: (first: FirstChanges) => void
}

/** Longer than this nobody waits for a first look. */
const firstLookMs = 300

export interface ReadOptions {
  known: KnownStates
  /** How long changes are compared; the rest is only named. */
  patienceMs?: number
  signal: AbortSignal
  onProgress: (progress: ScanProgress) => void
}

/** The project that a window has chosen, and what its page knows of it. */
export class OpenProject {
  readonly #watcher: ProjectWatcher
  readonly #files = new DeltaWriter<ProjectFile>()
  readonly #symbols = new DeltaWriter<SymbolFileEntry>()
  readonly #changes = new DeltaWriter<FileChange>()
  readonly #sinceCommit = new ChangeReader()
  readonly #sinceRound = new ChangeReader()
  #head: Commit | undefined
  /** What only git's index knew, beside the changes on view; undefined where they don't tell. */
  #inIndex: { listed: ReadonlySet<string>; found: string } | undefined
  #revisions: { of: string; revisions: ProjectRevision[] } | undefined
  #rounds: Rounds | undefined
  #readingSymbols: Promise<void> | undefined
  /** The changes on view came without some of them. */
  #isPartial = false
  readonly #closing = new AbortController()
  /** The page was told of changes that nobody has read yet. */
  #isBehind = false
  /** Something may have changed while we were reading or looking. */
  #mustLook = false
  #isBusy = false

  private constructor(
    private readonly home: string,
    readonly project: Project,
    private readonly symbols: SymbolReader,
    private readonly onChange: () => void,
  ) {
    const { root, repository } = project
    this.#watcher = new ProjectWatcher(root, repository?.gitFolder, () => void this.#lookForChanges())
  }

  static async open(
    home: string,
    folder: string,
    reader: ReaderProgram,
    onChange: (root: string) => void,
    signal?: AbortSignal,
  ): Promise<OpenProject> {
    const project = await Project.open(folder, signal)
    const symbols = new SymbolReader(folder, reviewFolder(home, folder), reader)
    return new OpenProject(home, project, symbols, () => onChange(folder))
  }

  close(): void {
    this.#watcher.close()
    this.#closing.abort()
    this.symbols.close()
  }

  /** The next pieces of an answer that was too long for one message. */
  takePieces(name: string): Pieces {
    const writers = [this.#files, this.#symbols, this.#changes]
    const pieces = writers.map((writer) => writer.take(name)).find(Boolean)
    if (!pieces) throw new Error('Part of the project did not arrive. Try again.')
    return pieces
  }

  /** Finds out what the files define and use, unless that is under way. A page that had to do without hears of it. */
  readSymbols(onProgress?: ReadOptions['onProgress']): Promise<void> {
    const { signal } = this.#closing
    this.#readingSymbols ??= this.symbols
      .read(this.project.files, { signal, onProgress })
      .catch((error: unknown) => signal.aborted || console.error('[review]', errorText(error)))
      .then(() => {
        this.#readingSymbols = undefined
        if (this.#isPartial && !signal.aborted) this.onChange()
      })
    return this.#readingSymbols
  }

  /** Those of a few files belong into the answer. For more nobody waits. */
  async #beginSymbols({ onProgress }: ReadOptions): Promise<void> {
    const unread = () => this.symbols.unread(this.project.files).length
    const isFew = unread() <= mostReadAtOnce && !this.#readingSymbols
    this.#isPartial = false
    const reading = unread() > 0 && this.readSymbols(onProgress)
    if (isFew) await Promise.race([reading, pause(symbolsMs, undefined, { ref: false })])
    this.#isPartial = unread() > 0
  }

  /** The whole project, with the changes since the last commit, or since the round began where there is none. */
  async scan(options: ReadOptions, opening?: Opening) {
    return this.#working(async () => {
      if (opening) opening.onFirst(await this.#firstChanges(opening.scope, options))
      await this.#read(options)
      const { changes } = this.project.repository
        ? await this.#changesSinceCommit(options)
        : (await this.#rounds?.isLost())
          ? { changes: [] }
          : await this.#changesSinceRound(options)
      return {
        snapshot: await this.#snapshot(options),
        changes: await this.#changes.write(entriesOf(changes), options.known.changes),
        revisions: await this.#lastCommits(),
      }
    })
  }

  async reviewWorkspace(
    { scope, reset, roundId }: WorkspaceChoice,
    options: ReadOptions,
  ): Promise<{ snapshot: SnapshotDelta; reviewWorkspace: WorkspaceDelta }> {
    return this.#working(async () => {
      await this.#read(options)
      const rounds = await this.#openRounds(options)
      if (reset && (await rounds.isLost())) await rounds.begin(stateByHash(this.project))
      else if (reset) {
        const round = await this.#changesSinceRound(options)
        await rounds.end({ ...round, revision: revisionOf(round) }, stateByHash(this.project))
      }
      const shown = await this.#shown(scope, reset ? '' : (roundId ?? ''), rounds, options)
      const { changes, ...rest } = shown
      await this.#beginSymbols(options)
      return {
        snapshot: await this.#snapshot(options),
        reviewWorkspace: {
          ...rest,
          rounds: rounds.ended,
          formerRoot: rounds.formerRoot,
          scope,
          changes: await this.#changes.write(entriesOf(changes), options.known.changes),
        },
      }
    })
  }

  /** What the page is going to ask for next, as far as it is quickly said. */
  async #firstChanges(scope: ReviewScope, options: ReadOptions): Promise<FirstChanges> {
    const { root, repository } = this.project
    this.#rounds ??= await Rounds.known(this.home, root)
    // The first round of a project begins with its last commit.
    const asked = scope === 'round' && !this.#rounds && repository ? 'git' : scope
    const isNothing = asked === 'round' ? !this.#rounds || (await this.#rounds.isLost()) : !repository
    const look = async () => {
      await this.#read(options, asked)
      return this.#shown(asked, '', this.#rounds!, { ...options, patienceMs: firstLookMs })
    }
    const shown = isNothing ? undefined : await look()
    const { changes = [], omitted = [], omissions = {} } = shown ?? {}
    let room = longestBeginning
    const late: Record<string, Omission> = {}
    const early = changes.map((change) => {
      const { path, status, before, after } = change
      const length = before.length + after.length
      if (length <= room) {
        room -= length
        return change
      }
      const known = status === 'renamed' ? 'added' : status
      late[path] = { status: known, reason: 'reading' }
      return onlyNamed(path, known)
    })
    const workspace = {
      roundId: '',
      source: asked,
      baseline: '',
      revision: '',
      ...shown,
      rounds: this.#rounds?.ended ?? [],
      formerRoot: this.#rounds?.formerRoot,
      scope,
      changes: early,
      omitted,
      omissions: { ...omissions, ...late },
    }
    return { root, workspace }
  }

  async #shown(scope: ReviewScope, roundId: string, rounds: Rounds, options: ReadOptions) {
    const compared = await this.#compared(scope, roundId, rounds, options)
    return { ...compared, changes: withRenames(compared.changes) }
  }

  async #compared(scope: ReviewScope, roundId: string, rounds: Rounds, options: ReadOptions) {
    this.#inIndex = undefined
    if (roundId) {
      const { baseline, ...round } = await rounds.read(roundId)
      return { ...round, roundId, source: 'round', baseline: baseline.id, baselineAt: baseline.at }
    }
    if (scope === 'git') {
      if (!this.project.repository) throw new Error('This folder has no Git repository to compare with.')
      const found = await this.#withIndex(await this.#changesSinceCommit(options))
      const baseline = this.#head?.id ?? ''
      return { ...found, revision: revisionOf(found), roundId, source: 'git', baseline }
    }
    const { id: baseline, at: baselineAt } = rounds.baseline
    const sinceRound = await this.#changesSinceRound(options)
    const isSinceCommit = baselineAt === this.#head?.at
    const found = isSinceCommit ? await this.#withIndex(sinceRound) : sinceRound
    return { ...found, revision: revisionOf(found), roundId, source: 'round', baseline, baselineAt }
  }

  /** @param since for a first look, which reads only what has changed */
  async #read(options: ReadOptions, since?: ReviewScope): Promise<void> {
    this.#isBehind = false
    const { repository } = this.project
    if (repository) repository.signal = options.signal
    // Git looks up the last commit while we read.
    const lastCommit = async () => {
      this.#head = await repository?.head()
      return repository?.stateAt(this.#head?.id)
    }
    const commit = lastCommit()
    const before = since && (() => (since === 'git' ? commit : this.#rounds!.baselineState()))
    await Promise.all([commit, this.project.read({ ...options, before })])
    if (!since) this.#watcher.follow(this.project.folders)
  }

  async #changesSinceCommit(options: ReadOptions): Promise<Changes> {
    const commit = await this.project.repository!.stateAt(this.#head?.id)
    return this.#sinceCommit.between(
      commit,
      await stateForGit(this.project, commit),
      this.#reporting(options),
    )
  }

  async #changesSinceRound(options: ReadOptions): Promise<Changes> {
    const rounds = await this.#openRounds(options)
    return this.#sinceRound.between(
      await rounds.baselineState(),
      stateByHash(this.project),
      this.#reporting(options),
    )
  }

  /** Git lists more than differs on the disk. */
  async #withIndex(found: Changes): Promise<Changes> {
    const listed = new Set([...found.omitted, ...found.changes.map(({ path }) => path)])
    const others = await this.#onlyInIndex(listed)
    this.#inIndex = { listed, found: JSON.stringify(others) }
    return {
      ...found,
      omitted: [...found.omitted, ...others.map(([path]) => path)],
      omissions: { ...found.omissions, ...Object.fromEntries(others) },
    }
  }

  async #onlyInIndex(listed: ReadonlySet<string>): Promise<[path: string, Omission][]> {
    const commit = await this.project.repository!.stateAt(this.#head?.id)
    return Object.entries(await changedInIndexOnly(this.project, commit)).filter(
      ([path]) => !listed.has(path),
    )
  }

  #reporting({ signal, onProgress, patienceMs }: ReadOptions) {
    return {
      patienceMs,
      hashOf: (path: string) => this.project.files.get(path)?.hash,
      onProgress(completed: number, total: number) {
        signal.throwIfAborted()
        onProgress({ phase: 'diff', completed, total })
      },
    }
  }

  async #openRounds(options: ReadOptions): Promise<Rounds> {
    this.#rounds ??= await Rounds.of(this.home, this.project.root, async () => {
      const { state, at } = await this.#firstBaseline(options)
      const read: CodeState['read'] = (paths) => {
        options.signal.throwIfAborted()
        return state.read(paths)
      }
      return { state: { ...state, read }, at }
    })
    return this.#rounds
  }

  /** Who opens a project wants to see what was done since the last commit, not an empty list. */
  async #firstBaseline(options: ReadOptions): Promise<{ state: CodeState; at: string }> {
    const now = stateByHash(this.project)
    if (!this.#head) {
      return { state: this.project.repository ? nothingYet : now, at: new Date().toISOString() }
    }
    const [ids, modes, blobs] = [new Map(now.ids), new Map(now.modes), new Map(now.blobs)]
    const texts = new Map<string, string | undefined>()
    const { changes, omitted } = await this.#changesSinceCommit(options)
    const commit = await this.project.repository!.stateAt(this.#head.id)
    for (const path of [...omitted, ...changes.map((change) => change.path)]) {
      setOrDelete(modes, path, commit.modes.get(path))
      setOrDelete(blobs, path, commit.ids.get(path))
    }
    for (const path of omitted) {
      setOrDelete(ids, path, commit.ids.get(path))
      texts.set(path, undefined)
    }
    for (const { path, status, before, after, isEarlierHidden } of changes) {
      if (isEarlierHidden) {
        ids.set(path, commit.ids.get(path)!)
        texts.set(path, undefined)
        continue
      }
      // The same line ends as on the disk: git has turned both into its own.
      const isTurned = !after.includes('\r\n') && (await this.project.text(path))?.includes('\r\n')
      const text = isTurned ? before.replaceAll('\n', '\r\n') : before
      texts.set(path, text)
      setOrDelete(ids, path, status === 'added' ? undefined : sha256(text))
    }
    return { state: stateWith(now, { ids, modes, blobs }, texts), at: this.#head.at }
  }

  /** What the last commits have changed, the newest last. */
  async #lastCommits(): Promise<ProjectRevision[]> {
    const { repository } = this.project
    if (!repository || !this.#head) return []
    if (this.#revisions?.of === this.#head.id) return this.#revisions.revisions
    const revisions: ProjectRevision[] = []
    for (const { id, at, parent } of await repository.commits(shownRevisions)) {
      const [before, after] = [await repository.stateAt(parent), await repository.stateAt(id)]
      const differing = [...new Set([...before.ids.keys(), ...after.ids.keys()])].filter(
        (path) => before.ids.get(path) !== after.ids.get(path),
      )
      if (differing.length > mostChangesOfRevision) continue
      const { changes } = await new ChangeReader().between(before, after)
      revisions.unshift({ id, createdAt: at, changes })
    }
    this.#revisions = { of: this.#head.id, revisions }
    return revisions
  }

  async #snapshot({ known, signal }: ReadOptions): Promise<SnapshotDelta> {
    const { root, files } = this.project
    const texts = new Map<string, DeltaEntry<ProjectFile>>()
    const symbols = new Map<string, DeltaEntry<SymbolFileEntry>>()
    const skipped: string[] = []
    for (const [path, { mode, hash, text }] of files) {
      if (!text) {
        if (mode.startsWith('100')) skipped.push(path)
        continue
      }
      const value = async () => {
        signal.throwIfAborted()
        return { path, content: (await this.project.text(path)) ?? '', hash, ...text }
      }
      texts.set(path, { version: hash, value })
      const known = this.symbols.known.get(path)
      if (known?.symbols) symbols.set(path, { version: known.hash, value: () => known.symbols! })
    }
    const awaitsSymbols = this.symbols.known.size === 0 && this.symbols.unread(files).length > 0
    return {
      root,
      skipped,
      awaitsSymbols,
      files: await this.#files.write(texts, known.files),
      symbols: await this.#symbols.write(symbols, known.symbols),
    }
  }

  async #working<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#isBusy = true
    try {
      return await work()
    } finally {
      this.#isBusy = false
      if (this.#mustLook) void this.#lookForChanges()
    }
  }

  /** Tools touch files without changing them, and write others that don't count. */
  async #lookForChanges(): Promise<void> {
    this.#mustLook = this.#isBusy
    if (this.#isBusy) return
    const { repository } = this.project
    if (repository) repository.signal = this.#closing.signal
    await this.#working(async () => {
      this.#isBehind ||= await this.#hasChanged()
    })
    if (this.#isBehind) this.onChange()
  }

  async #hasChanged(): Promise<boolean> {
    const { project } = this
    const inIndex = this.#inIndex
    try {
      return (
        (await project.hasChanged()) ||
        (await project.repository?.head())?.id !== this.#head?.id ||
        (inIndex !== undefined && JSON.stringify(await this.#onlyInIndex(inIndex.listed)) !== inIndex.found)
      )
    } catch {
      // The folder is gone, or git is in the middle of something: the next reading tells.
      return true
    }
  }
}

const setOrDelete = <Value>(map: Map<string, Value>, path: string, value: Value | undefined) =>
  value === undefined ? map.delete(path) : map.set(path, value)

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** Changes that stay the same stay the same objects. */
const versions = new WeakMap<FileChange, string>()

function versionOf(change: FileChange): string {
  const { path, before, after, modes, from } = change
  const parts = [path, before, after, ...(modes ? [modes] : []), ...(from ? [from] : [])]
  const version = versions.get(change) ?? sha256(JSON.stringify(parts))
  versions.set(change, version)
  return version
}

const entriesOf = (changes: readonly FileChange[]) =>
  new Map(changes.map((change) => [change.path, { version: versionOf(change), value: () => change }]))

/** The same as long as the texts under review are. */
const revisionOf = ({ changes }: Changes) => sha256(changes.map(versionOf).join())
