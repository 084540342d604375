/** Whose credentials a request carries, and where they belong. */
export interface CredentialHome {
  documentId: string
  /** What its user calls the document. */
  name: string
  /** Where the document lies: by this, others that it names are found. */
  file?: string
  /** Of the servers that it names, and of those that its user has chosen or typed for it. */
  origins: readonly string[]
  /** Of the user's environments: one at the site of an own server is meant as well. */
  environments: readonly string[]
  /** Its credentials by their values, as far as they are known. */
  secrets: readonly string[]
  /** Where its requests carry keys, as `keyPlaces` tells. */
  keys: readonly string[]
  /** Secret variables that a request of its could name, though nobody has given them to it yet. */
  foreign: readonly ForeignSecret[]
}

export interface ForeignSecret {
  /** Of the variable. */
  id: string
  name: string
  value: string
  /** Of the environment that it belongs to: there it may always go. */
  origin?: string
}

/** What a request may only do once its user has said so. */
export interface CredentialWish {
  documentId: string
  /** What its user calls the document. */
  name: string
  /** Of the server that would get a credential. */
  origin?: string
  /** Who has led it there, unless it is the request's own address. */
  ledBy?: 'redirect' | 'script'
  /** The foreign secrets that would be used. */
  foreign: readonly Pick<ForeignSecret, 'id' | 'name'>[]
}

/** Of a web address or that of a WebSocket; nothing for one that names no server. */
export function originOf(url: string): string | undefined {
  const web = url.trim().replace(/^ws/i, 'http')
  return /^https?:/i.test(web) && URL.canParse(web) ? new URL(web).origin : undefined
}

const ownMachine = /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])$/

export const isOwnMachine = (origin: string): boolean => ownMachine.test(new URL(origin).hostname)

/**
 * The site of an address: whoever runs one of its servers runs the others. It loads the list of all names under which
 * anybody can have one.
 */
export async function readSites(): Promise<(url: string) => string | undefined> {
  const { getDomain } = await import('tldts')
  return (url) => getDomain(url, { allowPrivateDomains: true }) ?? undefined
}

/** Whether credentials may go there without a question. */
export async function isAtHome(
  origin: string,
  { origins, environments }: Pick<CredentialHome, 'origins' | 'environments'>,
): Promise<boolean> {
  // Many servers lead from their open line to the sealed one.
  const open = origin.replace(/^https:/, 'http:')
  if (isOwnMachine(origin) || origins.includes(origin) || origins.includes(open)) return true
  if (!environments.includes(origin)) return false
  const siteOf = await readSites()
  const site = siteOf(origin)
  // Never from a sealed line to an open one.
  const isSealed = origin.startsWith('https:')
  return (
    site !== undefined &&
    origins.some((own) => siteOf(own) === site && (isSealed || !own.startsWith('https:')))
  )
}
