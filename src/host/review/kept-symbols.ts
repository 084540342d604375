import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, gzip } from 'node:zlib'
import { inSteps, mapInSteps } from '../../base/steps'
import type { SymbolFileEntry } from '../../review/model/records'
import { writeWhole } from '../write-whole'

export interface FileSymbols {
  path: string
  /** Of the content that they were read from. */
  hash: string
  symbols: SymbolFileEntry
}

/** Few enough to be read or written between two answers. */
const filesPerLine = 200

/**
 * The symbols of a large project, for the next start of the program: to read them anew takes longer than all the rest.
 * Another reader may see others, so the first line tells who has read them.
 */
export class KeptSymbols {
  constructor(
    private readonly file: string,
    private readonly reader: string,
  ) {}

  async read(): Promise<FileSymbols[]> {
    try {
      const text = (await promisify(gunzip)(await readFile(this.file))).toString()
      const [reader, ...lines] = text.split('\n')
      if (reader !== (await this.#reader())) return []
      return (await inSteps(mapInSteps(lines, (line) => JSON.parse(line) as FileSymbols[]))).flat()
    } catch {
      return [] // None yet, or not whole: they are read from the code.
    }
  }

  async write(files: readonly FileSymbols[]): Promise<void> {
    const starts = Array.from({ length: Math.ceil(files.length / filesPerLine) }, (_, n) => n * filesPerLine)
    const lines = await inSteps(
      mapInSteps(starts, (start) => JSON.stringify(files.slice(start, start + filesPerLine))),
    )
    const text = [await this.#reader(), ...lines].join('\n')
    await mkdir(dirname(this.file), { recursive: true, mode: 0o700 })
    await writeWhole(this.file, await promisify(gzip)(text, { level: 1 }))
  }

  /** Its script names the others that it loads by their content. */
  async #reader(): Promise<string> {
    return createHash('sha256')
      .update(await readFile(this.reader))
      .digest('hex')
  }
}
