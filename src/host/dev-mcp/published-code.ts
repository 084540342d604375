import { createHash } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { tryJson } from '../../base/try-json'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import { readIfThere } from '../read-if-there'
import { writeWhole } from '../write-whole'

/** Where the documentation of a project's code is published: whatever is published of it later takes that place. */
export class PublishedCode {
  readonly #folder: string

  /** @param folder of the user's data */
  constructor(folder: string) {
    this.#folder = join(folder, 'code-documentation')
  }

  async read(root: string): Promise<HostedDocumentLink | undefined> {
    return parseHostedDocumentLink(tryJson((await readIfThere(this.#pathOf(root))) ?? ''))
  }

  async write(root: string, link: HostedDocumentLink | undefined): Promise<void> {
    if (!link) return rm(this.#pathOf(root), { force: true })
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    // Whoever has its token reads the document: none is stored.
    await writeWhole(this.#pathOf(root), JSON.stringify({ ...link, publicToken: undefined }))
  }

  #pathOf(root: string): string {
    return join(this.#folder, `${createHash('sha256').update(root).digest('hex').slice(0, 32)}.json`)
  }
}
