import { isRecord } from '../../base/record'
import type { UpdateChannel } from '../../bridge/services/auto-update'
import type { Ask } from '../network/ask-as-set'

/** What a feed says about the newest version of a channel. */
export interface Release {
  version: string
  /** Plain text. */
  notes: string
  /** Where the package lies. */
  url: string
  size: number
  sha512: string
  /** Ed25519 over `signedText`, in base 64. */
  signature: string
}

/** The version is signed too, so that nobody can pass off an old package as a new one. */
export const signedText = ({ version, sha512 }: Pick<Release, 'version' | 'sha512'>) =>
  `korrindal ${version} ${sha512}`

/** A feed is a folder on the web with one file per channel, and the packages beside it. */
export async function readFeed(
  feed: string,
  channel: UpdateChannel,
  { ask, signal }: { ask: Ask; signal: AbortSignal },
): Promise<Release> {
  const address = new URL(`${channel}.json`, feed.endsWith('/') ? feed : `${feed}/`)
  const headers = { 'cache-control': 'no-cache' }
  const entry = await ask(address, { signal, headers }, async (response): Promise<unknown> => {
    if (!response.ok) throw new Error(`The update feed answered ${response.status}.`)
    return response.json()
  })
  if (!isRecord(entry)) throw new Error('The update feed is not readable.')
  const { version, notes, file, size, sha512, signature } = entry
  if (
    typeof version !== 'string' ||
    typeof file !== 'string' ||
    typeof size !== 'number' ||
    typeof sha512 !== 'string' ||
    typeof signature !== 'string'
  ) {
    throw new Error('The update feed is not readable.')
  }
  const url = new URL(file, address).href
  return { version, notes: typeof notes === 'string' ? notes : '', url, size, sha512, signature }
}

/** For versions such as 1.10.0 and 1.10.0-beta.2; a version is newer than its own betas. */
export function isNewer(version: string, than: string): boolean {
  const [core, beta] = parts(version)
  const [otherCore, otherBeta] = parts(than)
  if (core !== otherCore) return inOrder(otherCore, core)
  return otherBeta !== '' && (beta === '' || inOrder(otherBeta, beta))
}

const inOrder = (older: string, newer: string) => older.localeCompare(newer, 'en', { numeric: true }) < 0

function parts(version: string): [core: string, beta: string] {
  const dash = version.indexOf('-')
  return dash === -1 ? [version, ''] : [version.slice(0, dash), version.slice(dash + 1)]
}
