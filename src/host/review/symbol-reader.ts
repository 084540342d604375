import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { languageOf } from '../source-code/languages/languages'
import { isSettingsFile } from '../source-code/settings-files'
import { type ReaderProgram, SourceReader } from '../source-code/source-reader'
import { KeptSymbols } from './kept-symbols'
import type { KnownFile, ReadOptions } from './known-file'

/** Readers work side by side, each on one share after another. */
const filesPerShare = 400
const mostReaders = Math.min(4, availableParallelism())

/** Finds out what the files of a project define, and what they use. */
export class SymbolReader {
  /** Stays: whoever writes code saves a file every minute. */
  readonly #reader: SourceReader
  readonly #kept: KeptSymbols

  constructor(
    private readonly root: string,
    folder: string,
    private readonly options: ReaderProgram,
  ) {
    this.#reader = new SourceReader(options)
    this.#kept = new KeptSymbols(join(folder, 'symbols.gz'), this.#reader.program)
  }

  close(): void {
    this.#reader.close()
  }

  /**
   * Adds its symbols to each text.
   *
   * @param fresh paths of those that have none yet
   */
  async read(
    files: ReadonlyMap<string, KnownFile>,
    fresh: readonly string[],
    options: ReadOptions,
  ): Promise<void> {
    const paths = fresh.filter((path) => files.get(path)?.text && languageOf(path))
    // To keep fewer would save nobody any time.
    if (paths.length <= filesPerShare) return this.#readCode(files, paths, options)
    for (const { path, hash, symbols } of await this.#kept.read()) {
      const file = files.get(path)
      if (file?.hash === hash && file.text) file.text.symbols = symbols
    }
    const unknown = paths.filter((path) => !files.get(path)!.text!.symbols)
    await this.#readCode(files, unknown, options)
    if (unknown.length <= filesPerShare) return
    const known = [...files].flatMap(([path, { hash, text }]) =>
      text?.symbols ? [{ path, hash, symbols: text.symbols }] : [],
    )
    // Without room on the disk they are read again next time.
    await this.#kept.write(known).catch(() => {})
  }

  async #readCode(
    files: ReadonlyMap<string, KnownFile>,
    paths: readonly string[],
    { signal, onProgress }: ReadOptions,
  ): Promise<void> {
    const project = [...files.keys()].filter((path) => languageOf(path) || isSettingsFile(path))
    const shares: string[][] = []
    for (let at = 0; at < paths.length; at += filesPerShare) shares.push(paths.slice(at, at + filesPerShare))
    let completed = 0
    const work = async (reader: SourceReader) => {
      for (let share = shares.shift(); share; share = shares.shift()) {
        // Without its symbols a file can still be read by people.
        const outlines = await reader
          .ask('outlines', { root: this.root, paths: share, project }, { signal })
          .catch(() => ({}))
        signal?.throwIfAborted()
        for (const [path, outline] of Object.entries(outlines)) {
          files.get(path)!.text!.symbols = { ...outline, parser: 'tree-sitter' }
        }
        completed += share.length
        onProgress?.({ phase: 'analyze', completed, total: paths.length })
      }
    }
    const helpers = shares.slice(1, mostReaders).map(() => new SourceReader(this.options))
    try {
      await Promise.all([this.#reader, ...helpers].map(work))
    } finally {
      for (const helper of helpers) helper.close()
    }
  }
}
