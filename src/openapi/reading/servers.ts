import { isRecord, textOf } from '../../base/record'
import { type OpenApiDocument, ownMember, type Server } from '../document'
import { splitUrl } from '../server-url'
import { type DescribedOperation, operationServers } from './operations'
import { wholeOf } from './whole-document'

/** Where the requests of a document go that does not name its host. */
export const guessedServer = 'http://localhost:8080'

export interface KnownServer {
  /** Its whole address. A variable without a value stays in it, in braces. */
  url: string
  /** As it stands in the document. */
  server: Server
  /** Its place in the document's list. */
  place: number
  /** The document has only its path: the host is our guess. */
  isGuessed: boolean
}

/**
 * The servers of a document, or those that one of its operations may be sent to. The first counts unless somebody
 * chooses: one whose host is known, where there is any.
 */
export function serversOf(document: OpenApiDocument, described?: DescribedOperation): KnownServer[] {
  return operationServers(document, described)
    .map((server, place) => ({
      url: serverAddress(document, server),
      server,
      place,
      isGuessed: homeOf(document) === guessedServer && isPath(textOf(server.url)),
    }))
    .filter(({ server }) => textOf(server.url).trim())
    .toSorted((one, other) => Number(one.isGuessed) - Number(other.isGuessed))
}

/** Where the document says that it is, else where its API is served for those who work on it. */
const homeOf = ({ $self }: OpenApiDocument): string =>
  /^https?:/i.test(textOf($self)) && URL.canParse(textOf($self)) ? textOf($self) : guessedServer

/** The whole address of a server, with its variables at their defaults, or at these values. */
export function serverAddress(
  document: OpenApiDocument,
  { url, variables }: Server,
  values?: Record<string, string>,
): string {
  const filled = textOf(url)
    .trim()
    .replace(/\{([^{}]+)\}/g, (placeholder, name: string) => {
      const variable = ownMember(variables, name)
      const value = ownMember(values, name) ?? ownMember(variable, 'default')
      const isKnown = ['string', 'number', 'boolean'].includes(typeof value)
      const allowed = ownMember(variable, 'enum')
      // People leave out the quotes around a port, here or there.
      const isAllowed = !Array.isArray(allowed) || allowed.map(textOf).includes(textOf(value))
      return isKnown && isAllowed ? textOf(value) : placeholder
    })
  return wholeAddress(filled, homeOf(document))
}

/** Whether it only says where on its host the API stands. */
const isPath = (url: string): boolean => !/^(?:[a-z][a-z\d+.-]*:|\/\/|\{)/i.test(url)

/** An address as seen from where its document lies. "{region}.example.com" and the like stay as they are written. */
export function wholeAddress(url: string, home: string): string {
  const { origin, protocol } = new URL(home)
  if (url.startsWith('//')) return protocol + url
  if (!isPath(url)) return url
  const braces = (text: string) => text.replaceAll('%7B', '{').replaceAll('%7D', '}')
  return url === '/' ? origin : braces(new URL(url, home).href)
}

/** Where on its host the API stands, such as "/v1"; empty where it has the host for itself. */
export function serverPath(document: unknown): string {
  const [first] = isRecord(document) ? serversOf(wholeOf(document)) : []
  return splitUrl(first?.url ?? '')?.path.replace(/\/$/, '') ?? ''
}
