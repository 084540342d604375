import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import type { SymbolFileEntry } from '../../review/model/records'
import { languageOf } from '../../source-code/languages/languages'
import { isSettingsFile } from '../../source-code/settings-files'
import { type ReaderProgram, SourceReader } from '../source-reader'
import { KeptSymbols } from './kept-symbols'
import type { KnownFile, ReadOptions } from './known-file'

/** Readers work side by side, each on one share after another. */
const filesPerShare = 400
const mostReaders = Math.min(4, availableParallelism())

type Files = ReadonlyMap<string, KnownFile>

/** By path, with the hash of the content that they were read from. What could not be read has none. */
type Known = ReadonlyMap<string, { hash: string; symbols?: SymbolFileEntry }>

/** Knows what the files of a project define, and what they use. */
export class SymbolReader {
  /** Stays: whoever writes code saves a file every minute. */
  readonly #reader: SourceReader
  readonly #kept: KeptSymbols
  #known: Known = new Map()

  constructor(
    private readonly root: string,
    folder: string,
    private readonly options: ReaderProgram,
  ) {
    this.#reader = new SourceReader(options)
    this.#kept = new KeptSymbols(join(folder, 'symbols.gz'), this.#reader.program)
  }

  /** Between two readings only. */
  close(): void {
    this.#reader.close()
  }

  /** As the last reading that came to its end has found them. Those of an earlier text still lead to most places. */
  get known(): Known {
    return this.#known
  }

  /** Those of the files whose symbols are still to be read. */
  unread(files: Files, known = this.#known): string[] {
    return [...files].flatMap(([path, { hash, text, isPacked }]) =>
      text && !isPacked && languageOf(path) && known.get(path)?.hash !== hash ? [path] : [],
    )
  }

  /** Reads what is unread of these files. One reading at a time. */
  async read(files: Files, options: ReadOptions): Promise<void> {
    const known = new Map([...this.#known].filter(([path]) => files.has(path)))
    // To keep fewer would save nobody any time.
    const isLarge = this.unread(files).length > filesPerShare
    for (const { path, hash, symbols } of isLarge ? await this.#kept.read() : []) {
      if (files.get(path)?.hash === hash) known.set(path, { hash, symbols })
    }
    const paths = this.unread(files, known)
    for (const [path, symbols] of await this.#readCode(files, paths, options)) {
      known.set(path, { hash: files.get(path)!.hash, symbols })
    }
    this.#known = known
    if (paths.length <= filesPerShare) return
    const found = [...known].flatMap(([path, { hash, symbols }]) =>
      symbols ? [{ path, hash, symbols }] : [],
    )
    // Without room on the disk they are read again next time.
    await this.#kept.write(found).catch(() => {})
  }

  async #readCode(
    files: Files,
    paths: readonly string[],
    { signal, onProgress }: ReadOptions,
  ): Promise<Map<string, SymbolFileEntry | undefined>> {
    const project = [...files.keys()].filter((path) => languageOf(path) || isSettingsFile(path))
    const shares: string[][] = []
    for (let at = 0; at < paths.length; at += filesPerShare) shares.push(paths.slice(at, at + filesPerShare))
    const found = new Map<string, SymbolFileEntry | undefined>()
    const report = () => onProgress?.({ phase: 'analyze', completed: found.size, total: paths.length })
    report()
    const work = async (reader: SourceReader) => {
      for (let share = shares.shift(); share; share = shares.shift()) {
        // Without its symbols a file can still be read by people.
        const outlines = await reader
          .ask('outlines', { root: this.root, paths: share, project }, { signal })
          .catch((): Record<string, undefined> => ({}))
        signal?.throwIfAborted()
        for (const path of share) {
          const outline = outlines[path]
          found.set(path, outline && { ...outline, parser: 'tree-sitter' })
        }
        report()
      }
    }
    const helpers = shares.slice(1, mostReaders).map(() => new SourceReader(this.options))
    try {
      await Promise.all([this.#reader, ...helpers].map(work))
      return found
    } finally {
      for (const helper of helpers) helper.close()
    }
  }
}
