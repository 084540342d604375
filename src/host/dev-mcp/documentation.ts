import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { errorText } from '../../base/error-text'
import { parseHostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import { documentationPath, type Publication, type ToldPublication } from '../../bridge/cloud/publication'
import { cloudOrigin } from '../cloud-origin'
import { listenLocally } from '../listen-locally'
import { isOwnUser } from '../network/own-user'
import { htmlType, sendPageFile } from '../send-file'
import { PublishedCode } from './published-code'

interface Shown extends Publication {
  /** The project's folder. */
  root: string
  name: string
  text: string
  /** Whether a browser has shown it: the system does not tell whether it has opened one. */
  wasShown: boolean
}

/** The built page; it lies beside the built program. */
const pageFolder = join(import.meta.dirname, '../page')

/** Documentation that this machine's browser shows. Only its reader can publish it, on the page itself. */
export class Documentation {
  /** Each by the key of its address, which other users of this machine can read in the list of processes at most. */
  readonly #shown = new Map<string, Shown>()
  readonly #published: PublishedCode
  #address: Promise<string> | undefined

  /** @param folder of the user's data */
  constructor(folder: string) {
    this.#published = new PublishedCode(folder)
  }

  /** Answers the id of the documentation, and where a browser finds it for as long as this program runs. */
  async show({
    root,
    name,
    text,
  }: Pick<Shown, 'root' | 'name' | 'text'>): Promise<{ id: string; address: string }> {
    this.#address ??= listenLocally(
      createServer((request, response) => {
        this.#answer(request, response).catch((error) => {
          console.error('[documentation]', errorText(error))
          response.writeHead(500).end()
        })
      }),
    )
    const id = randomBytes(16).toString('base64url')
    const address = `${await this.#address}${documentationPath}#${id}`
    this.#shown.set(id, { root, name, text, wasShown: false, status: 'local' })
    return { id, address }
  }

  /** Without an id: of the last one. */
  publicationOf(id = [...this.#shown.keys()].at(-1) ?? ''): Omit<Shown, 'root' | 'text'> & { id: string } {
    const shown = this.#shown.get(id)
    if (!shown) throw new Error('No such documentation is open. publish_code_docs opens it.')
    const { root: _, text: __, ...publication } = shown
    return { id, ...publication }
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { pathname } = new URL(request.url!, 'http://localhost')
    const [, kind, id = ''] = pathname.split('/')
    const shown = this.#shown.get(id)
    response.setHeader('x-content-type-options', 'nosniff')
    if (pathname === documentationPath) {
      response.setHeader('content-security-policy', policy)
      const html = await readFile(join(pageFolder, 'index.html'), 'utf8')
      const cloud = `<meta name="korrindal-cloud" content="${cloudOrigin()}">`
      return response.setHeader('content-type', htmlType).end(html.replace('<head>', `<head>${cloud}`))
    }
    if (kind === 'assets') return sendPageFile(response, pageFolder, pathname)
    if (!shown || !(await isOwnUser(request.socket))) return response.writeHead(404).end()
    if (kind === 'document') {
      shown.wasShown = true
      return response.end(JSON.stringify({ name: shown.name, text: shown.text }))
    }
    // Another page, or an earlier program, may have published the same code.
    if (request.method === 'GET')
      return response.end(JSON.stringify({ hosted: await this.#published.read(shown.root) }))
    const { status, link, error, hosted } = (await json(request)) as ToldPublication
    if (hosted !== undefined) await this.#published.write(shown.root, parseHostedDocumentLink(hosted))
    Object.assign(shown, { status, link, error })
    return response.end()
  }
}

/** Whatever the source code says, reading its documentation asks nobody else for anything. */
const policy = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "worker-src 'self' blob:",
  "frame-ancestors 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')
