import { realpath } from 'node:fs/promises'
import { relative } from 'node:path'
import { type CodeState, nothingYet } from './code-state'
import { largestText, textIn } from './file-text'
import { entriesOf, GitError, git } from './git'

/** Others' code that somebody forgot to ignore. */
const foreignFolders = ['node_modules', 'bower_components', 'site-packages', '__pycache__', 'venv', '.venv']

export interface Commit {
  id: string
  /** ISO time. */
  at: string
  parent: string | undefined
}

/** The repository that a folder belongs to, read without starting anything that the repository names. */
export class Repository {
  /** Files that the user has not checked out. */
  #absent: ReadonlySet<string> = new Set()
  #trees = new Map<string, Map<string, string>>()

  private constructor(
    readonly folder: string,
    /** Where git keeps what it knows: it changes with each commit. */
    readonly gitFolder: string,
    readonly hash: 'sha1' | 'sha256',
  ) {}

  /** Undefined for a folder without one. */
  static async of(folder: string): Promise<Repository | undefined> {
    const args = ['rev-parse', '--show-object-format', '--absolute-git-dir', '--show-toplevel']
    const answer = await git(folder, args).catch((error) => {
      if (error instanceof GitError && !/dubious ownership/.test(error.message)) return undefined
      throw error
    })
    const [hash, gitFolder, top] = answer?.toString().split('\n') ?? []
    if (!gitFolder || !top) return undefined
    // Its settings may name other files than those that lie around it.
    const isAround = !relative(await realpath(top), await realpath(folder)).startsWith('..')
    return isAround ? new Repository(folder, gitFolder, hash === 'sha256' ? 'sha256' : 'sha1') : undefined
  }

  /** Files that are tracked, or new and not ignored; some may be gone from the disk. */
  async paths(signal?: AbortSignal): Promise<string[]> {
    const foreign = foreignFolders.map((name) => `--exclude=${name}/`)
    const args = ['ls-files', '-z', '-t', '--cached', '--others', '--exclude-standard', ...foreign]
    const entries = entriesOf(await git(this.folder, args, { signal }))
    const ofKind = (isAbsent: boolean) =>
      new Set(entries.flatMap((entry) => (entry.startsWith('S ') === isAbsent ? [entry.slice(2)] : [])))
    this.#absent = ofKind(true)
    return [...ofKind(false)]
  }

  /** The last commit; undefined before the first one. */
  async head(): Promise<Commit | undefined> {
    return (await this.commits(1))[0]
  }

  /** The last commits, the newest first, along the branch that is checked out. */
  async commits(count: number): Promise<Commit[]> {
    const args = [
      'rev-list',
      '--first-parent',
      `--max-count=${count}`,
      '--timestamp',
      '--parents',
      'HEAD',
      '--',
    ]
    const output = await git(this.folder, args).catch((error) => {
      // Before the first commit there is no such name.
      if (error instanceof GitError && /bad revision|unknown revision/.test(error.message)) return ''
      throw error
    })
    const lines = output.toString().split('\n').filter(Boolean)
    return lines.map((line) => {
      const [seconds, id, parent] = line.split(' ')
      return { id: id!, at: new Date(Number(seconds) * 1000).toISOString(), parent }
    })
  }

  /** The names of all files of a commit by their paths; links and other repositories within this one are none. */
  async #files(commit: string): Promise<Map<string, string>> {
    const known = this.#trees.get(commit)
    if (known) return known
    const entries = entriesOf(await git(this.folder, ['ls-tree', '-r', '-z', commit]))
    const files = new Map(
      entries.flatMap((entry) => {
        const tab = entry.indexOf('\t')
        const [mode, , id] = entry.slice(0, tab).split(' ')
        return mode!.startsWith('100') ? [[entry.slice(tab + 1), id!] as const] : []
      }),
    )
    // The last ones are asked for again and again, older ones never.
    if (this.#trees.size > 8) this.#trees.clear()
    this.#trees.set(commit, files)
    return files
  }

  /** Without a commit, the state before the first one. */
  async stateAt(commit: string | undefined): Promise<CodeState> {
    if (!commit) return nothingYet
    const ids = new Map(await this.#files(commit))
    for (const path of this.#absent) ids.delete(path)
    return {
      ids,
      read: async (paths) => {
        const texts = await this.#texts([...new Set(paths.flatMap((path) => ids.get(path) ?? []))])
        return new Map(
          paths.flatMap((path) => {
            const text = texts.get(ids.get(path) ?? '')
            return text === undefined ? [] : [[path, text] as const]
          }),
        )
      },
    }
  }

  async #texts(ids: readonly string[]): Promise<Map<string, string>> {
    const ask = (how: string, wanted: readonly string[]) =>
      git(this.folder, ['cat-file', how], { input: wanted.map((id) => `${id}\n`).join('') })
    if (ids.length === 0) return new Map()
    // A repository may hold films.
    const sizes = (await ask('--batch-check', ids)).toString().split('\n')
    const small = sizes.flatMap((line) => {
      const [id, , size] = line.split(' ')
      return Number(size) <= largestText ? [id!] : []
    })
    const texts = new Map<string, string>()
    if (small.length === 0) return texts
    const output = await ask('--batch', small)
    for (let at = 0; at < output.length; ) {
      const start = output.indexOf('\n', at) + 1
      const [id, , size] = output.toString('utf8', at, start - 1).split(' ')
      const end = start + Number(size)
      const text = textIn(output.subarray(start, end))
      if (text !== undefined) texts.set(id!, text)
      at = end + 1
    }
    return texts
  }

  /** Those of the files whose line ends git turns into its own when it takes them in. */
  async withOwnLineEnds(paths: readonly string[]): Promise<Set<string>> {
    if (paths.length === 0) return new Set()
    const setting = await git(this.folder, ['config', '--get', 'core.autocrlf']).catch(() => '')
    const byDefault = /^(?:true|input|yes|on|1)$/i.test(setting.toString().trim())
    const input = paths.map((path) => `${path}\0`).join('')
    const answers = entriesOf(
      await git(this.folder, ['check-attr', '-z', '--stdin', 'text', 'eol'], { input }),
    )
    const attributes = new Map<string, { text?: string; eol?: string }>()
    for (let at = 0; at < answers.length; at += 3) {
      const [path, name, value] = answers.slice(at, at + 3)
      attributes.set(path!, { ...attributes.get(path!), [name!]: value })
    }
    return new Set(
      paths.filter((path) => {
        const { text, eol } = attributes.get(path) ?? {}
        if (text === 'unspecified') return eol === 'lf' || eol === 'crlf' || byDefault
        return text !== 'unset'
      }),
    )
  }
}
