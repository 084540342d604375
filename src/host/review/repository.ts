import { realpath, stat } from 'node:fs/promises'
import { isAbsolute, join, relative } from 'node:path'
import { type CodeState, type FileMode, nothingYet, textOfCommit } from './code-state'
import { largestText, textIn } from './file-text'
import { entriesOf, GitError, git, noAnswer } from './git'

/** Others' code that somebody forgot to ignore. */
const foreignFolders = ['node_modules', 'bower_components', 'site-packages', '__pycache__', 'venv', '.venv']

export interface Commit {
  id: string
  /** ISO time. */
  at: string
  parent: string | undefined
}

/** What git keeps of a path. */
export interface Tracked {
  mode: FileMode
  id: string
}

/** What git takes for the next commit, and the file on the disk when it has last compared the two. */
export interface Indexed extends Tracked {
  mtimeMs: number
  /** 0 where it has to be compared again. */
  size: number
  /** Nothing can have been written since without another time. */
  isCertain: boolean
  /** Several versions wait for somebody to join them. */
  isInConflict: boolean
}

/** Some disks can't tell which files can be run, and some have no links. */
export interface KnownModes {
  hasRunnable: boolean
  hasLinks: boolean
}

/** The repository that a folder belongs to, read without starting anything that the repository names. */
export class Repository {
  /** Files that the user has not checked out. */
  #absent: ReadonlySet<string> = new Set()
  #trees = new Map<string, Map<string, Tracked>>()
  #index: { state: string; files: ReadonlyMap<string, Indexed> } | undefined

  private constructor(
    readonly folder: string,
    /** Where git keeps what it knows: it changes with each commit. */
    readonly gitFolder: string,
    readonly hash: 'sha1' | 'sha256',
    /** Ends what nobody waits for any more. */
    public signal: AbortSignal | undefined,
  ) {}

  /** Undefined for a folder without one. */
  static async of(folder: string, signal?: AbortSignal): Promise<Repository | undefined> {
    const args = ['rev-parse', '--show-object-format', '--absolute-git-dir', '--show-toplevel']
    const answer = await git(folder, args, { signal }).catch((error) => {
      const isNone = error instanceof GitError && error.message !== noAnswer
      if (isNone && !/dubious ownership/.test(error.message)) return undefined
      throw error
    })
    const [hash, gitFolder, top] = answer?.toString().split('\n') ?? []
    if (!gitFolder || !top) return undefined
    // Its settings may name other files than those that lie around it.
    const way = relative(await realpath(top), await realpath(folder))
    // From one disk of Windows to another there is no relative way.
    const isAround = !way.startsWith('..') && !isAbsolute(way)
    return isAround
      ? new Repository(folder, gitFolder, hash === 'sha256' ? 'sha256' : 'sha1', signal)
      : undefined
  }

  #git = (args: readonly string[], options: { input?: string } = {}) =>
    git(this.folder, args, { ...options, signal: this.signal })

  /**
   * Files that are tracked, or new and not ignored; some may be gone from the disk. A new folder with others' code is one
   * path that ends with a slash.
   */
  async paths(): Promise<Map<string, Tracked | undefined>> {
    const list = ['ls-files', '-z', '--others', '--exclude-standard']
    const foreign = foreignFolders.map((name) => `--exclude=${name}/`)
    const [entries, hidden] = await Promise.all([
      this.#entries([...list, ...foreign, '-t', '--cached', '--stage']),
      this.#entries([...list, ...foreign, '--directory', '--ignored']),
    ])
    const paths = new Map<string, Tracked | undefined>()
    const absent = new Set<string>()
    for (const entry of entries) {
      if (entry.startsWith('? ')) {
        paths.set(entry.slice(2), undefined)
        continue
      }
      const tab = entry.indexOf('\t')
      const [tag, mode, id] = entry.slice(0, tab).split(' ')
      const path = entry.slice(tab + 1)
      if (tag === 'S') absent.add(path)
      else paths.set(path, { mode: mode as FileMode, id: id! })
    }
    const others = hidden.filter((path) => foreignFolders.includes(path.split('/').at(-2) ?? ''))
    const ignored = await this.#ignored(others)
    for (const path of others) if (!ignored.has(path)) paths.set(path, undefined)
    this.#absent = absent
    return paths
  }

  /** Those of the paths that the project itself leaves out. */
  async #ignored(paths: readonly string[]): Promise<Set<string>> {
    if (paths.length === 0) return new Set()
    const input = paths.map((path) => `${path}\0`).join('')
    const answer = this.#git(['check-ignore', '-z', '--stdin'], { input })
    // Where it is none of them git ends with a failure, and without a word.
    return new Set(entriesOf(await answer.catch(() => Buffer.alloc(0))))
  }

  /** Without the files that the user has not checked out. */
  async index(): Promise<ReadonlyMap<string, Indexed>> {
    const written = await stat(join(this.gitFolder, 'index')).catch(() => undefined)
    if (!written) return new Map()
    const state = `${written.mtimeMs}:${written.size}:${written.ino}`
    if (this.#index?.state === state) return this.#index.files
    const list = (await this.#git(['ls-files', '-z', '--stage', '--debug'])).toString().split('\0')
    const files = new Map<string, Indexed>()
    let last = ''
    for (const entry of list) {
      const found = /^ {2}ctime: .*\n {2}mtime: (\d+):(\d+)\n.*\n.*\n {2}size: (\d+)\t.*\n/.exec(entry)
      const [all = '', seconds, nanoseconds, size] = found ?? []
      const [, mode, id, stage, path] = /^(\d+) (\w+) (\d)\t(.*)$/s.exec(last) ?? []
      if (path && !this.#absent.has(path)) {
        const mtimeMs = Number(seconds) * 1000 + Number(nanoseconds) / 1e6
        files.set(path, {
          mode: mode as FileMode,
          id: id!,
          mtimeMs,
          size: Number(size),
          isInConflict: stage !== '0',
          // What was written together with the index may have been written once more right after it: git notes no size
          // then, or leaves it to whoever compares the times.
          isCertain: Number(size) > 0 && mtimeMs < written.mtimeMs - 1,
        })
      }
      last = entry.slice(all.length)
    }
    this.#index = { state, files }
    return files
  }

  #entries = async (args: readonly string[]) => entriesOf(await this.#git(args))

  async knownModes(): Promise<KnownModes> {
    const args = ['config', '--type=bool', '--get-regexp', '^core\\.(filemode|symlinks)$']
    // Without any such line it ends with a failure.
    const lines = (await this.#git(args).catch(() => '')).toString().split('\n')
    const isOn = (name: string) => lines.findLast((line) => line.startsWith(name)) !== `${name} false`
    return { hasRunnable: isOn('core.filemode'), hasLinks: isOn('core.symlinks') }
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
    const output = await this.#git(args).catch((error) => {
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

  async #files(commit: string): Promise<Map<string, Tracked>> {
    const known = this.#trees.get(commit)
    if (known) return known
    const files = new Map(
      (await this.#entries(['ls-tree', '-r', '-z', commit])).map((entry) => {
        const tab = entry.indexOf('\t')
        const [mode, , id] = entry.slice(0, tab).split(' ')
        return [entry.slice(tab + 1), { mode: mode as FileMode, id: id! }] as const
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
    const files = new Map(await this.#files(commit))
    for (const path of this.#absent) files.delete(path)
    const ids = new Map([...files].map(([path, { id }]) => [path, id]))
    return {
      ids,
      blobs: ids,
      modes: new Map([...files].map(([path, { mode }]) => [path, mode])),
      read: async (paths) => {
        const wanted = paths.flatMap((path) => (files.has(path) ? [{ path, ...files.get(path)! }] : []))
        const isElsewhere = ({ mode }: Tracked) => mode === '160000'
        const ids = new Set(wanted.flatMap((file) => (isElsewhere(file) ? [] : [file.id])))
        const texts = await this.#texts([...ids])
        return new Map(
          wanted.flatMap((file) => {
            const text = isElsewhere(file) ? textOfCommit(file.id) : texts.get(file.id)
            return text === undefined ? [] : [[file.path, text] as const]
          }),
        )
      },
    }
  }

  async #texts(ids: readonly string[]): Promise<Map<string, string>> {
    const ask = (how: string, wanted: readonly string[]) =>
      this.#git(['cat-file', how], { input: wanted.map((id) => `${id}\n`).join('') })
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
    const setting = await this.#git(['config', '--get', 'core.autocrlf']).catch(() => '')
    const byDefault = /^(?:true|input|yes|on|1)$/i.test(setting.toString().trim())
    const input = paths.map((path) => `${path}\0`).join('')
    const answers = entriesOf(await this.#git(['check-attr', '-z', '--stdin', 'text', 'eol'], { input }))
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
