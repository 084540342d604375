import { realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { Caller, Host } from '../host'
import { readIfThere } from '../read-if-there'
import { writeWhole } from '../write-whole'

const mostFolders = 200

/**
 * The folders whose code may be read: those that the user has chosen here. A document may name others, and it may be
 * somebody else's; then the user is asked.
 */
export class ChosenFolders {
  readonly #path: string

  constructor(private readonly host: Host) {
    this.#path = join(host.folder, 'scanned-folders.json')
  }

  async #read(): Promise<string[]> {
    const stored = tryJson((await readIfThere(this.#path)) ?? '')
    return listOf(recordOf(stored).folders).filter((one) => typeof one === 'string')
  }

  async remember(root: string): Promise<void> {
    const own = await realpath(root)
    const others = (await this.#read()).filter((one) => one !== own)
    const folders = [own, ...others].slice(0, mostFolders)
    await writeWhole(this.#path, `${JSON.stringify({ folders }, null, 2)}\n`)
  }

  /** The folder's real path. Fails when it is gone, or the user does not want it to be read. */
  async permit(root: string, caller: Caller): Promise<string> {
    const own = await realpath(String(root)).catch(() => {
      throw new Error('This folder does not exist any more. Choose it again.')
    })
    // Whoever has chosen a folder has chosen all that is in it.
    if ((await this.#read()).some((one) => own === one || own.startsWith(one.replace(/[\\/]*$/, sep))))
      return own
    const accepted = await this.host.ask(caller, {
      kind: 'confirm',
      title: 'hostQuestions.readFolder.title',
      text: 'hostQuestions.readFolder.text',
      accept: 'hostQuestions.readFolder.accept',
      values: { folder: own },
    })
    if (!accepted) throw new Error('The folder was not read.')
    await this.remember(own)
    return own
  }
}
