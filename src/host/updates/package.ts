import { spawn } from 'node:child_process'
import { createHash, createPublicKey, verify } from 'node:crypto'
import { constants, createReadStream, createWriteStream } from 'node:fs'
import { access, mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { tar } from '../../../scripts/tar.mjs'
import type { UpdateState } from '../../bridge/services/auto-update'
import type { Ask } from '../network/ask-as-set'
import { isThere } from '../read-if-there'
import { writeWhole } from '../write-whole'
import { type Release, signedText } from './feed'

export type Progress = NonNullable<UpdateState['progress']>

export async function downloadPackage(
  { url, size }: Release,
  path: string,
  { ask, signal }: { ask: Ask; signal: AbortSignal },
  onProgress: (progress: Progress) => void,
): Promise<void> {
  const started = performance.now()
  let transferred = 0
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      transferred += chunk.length
      if (transferred > size) throw new Error('The download is larger than announced.')
      const bytesPerSecond = transferred / ((performance.now() - started) / 1000)
      onProgress({
        percent: (100 * transferred) / size,
        transferred,
        total: size,
        bytesPerSecond,
        etaSeconds: (size - transferred) / bytesPerSecond,
      })
      yield chunk
    }
  }
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  await ask(url, { signal }, async ({ ok, body, status }) => {
    if (!ok || !body) throw new Error(`The download server answered ${status}.`)
    await pipeline(body, counted, createWriteStream(path, { mode: 0o600 }))
  })
}

/** What is wrong with a downloaded file: the holder of the private key never published it, or it came differently. */
export async function faultOf(
  path: string,
  release: Release,
  publicKey: string,
): Promise<'not_genuine' | 'damaged' | undefined> {
  const key = createPublicKey(
    publicKey.includes('BEGIN')
      ? publicKey
      : { key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' },
  )
  if (!verify(null, Buffer.from(signedText(release)), key, Buffer.from(release.signature, 'base64')))
    return 'not_genuine'
  const hash = createHash('sha512')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex') === release.sha512 ? undefined : 'damaged'
}

const versionsIn = (installation: string) => join(installation, 'versions')

/** Whether an update could be put there. Whoever can't write to it need not hear of new versions. */
export const canUpdate = (installation: string): Promise<boolean> =>
  access(versionsIn(installation), constants.W_OK).then(
    () => true,
    () => false,
  )

/** Puts the package's program beside the one that runs. The next start takes it: that is written last. */
export async function addVersion(installation: string, version: string, path: string): Promise<void> {
  if (!/^\d[\w.-]*$/.test(version)) throw new Error(`"${version}" is no version.`)
  const versions = versionsIn(installation)
  const unpacked = join(versions, '.next')
  await rm(unpacked, { recursive: true, force: true })
  await mkdir(unpacked)
  await unpack(path, unpacked)
  const inside = versionsIn(unpacked)
  const place = join(versions, version)
  // Another run of the program has put it there, and may have begun to use it.
  if (!(await isThere(place)))
    await rename(join(inside, (await readFile(join(inside, 'current'), 'utf8')).trim()), place)
  await markInUse(installation, version)
  await writeWhole(join(versions, 'current'), version, { mode: 0o644 })
  await rm(unpacked, { recursive: true, force: true })
}

/**
 * Another user or another data folder may run a version long after it was replaced, and loads parts of it on demand. A
 * folder's time says when it was last known to be in use.
 */
const staysUnusedMs = 14 * 24 * 3_600_000

export async function markInUse(installation: string, version: string): Promise<void> {
  const now = new Date()
  await utimes(join(versionsIn(installation), version), now, now).catch(() => {})
}

/** Takes away what earlier updates left behind and nobody has run for a while. */
export async function removeOldVersions(installation: string, running: string): Promise<void> {
  const versions = versionsIn(installation)
  const current = await readFile(join(versions, 'current'), 'utf8')
  for (const name of await readdir(versions)) {
    const place = join(versions, name)
    if ([running, current.trim(), 'current'].includes(name) || !(await isThere(join(place, 'host')))) continue
    if (Date.now() - (await stat(place)).mtimeMs > staysUnusedMs) await removeVersion(place).catch(() => {})
  }
}

/** Agents that were told of this very version go on with the current one. */
async function removeVersion(place: string): Promise<void> {
  await rm(place, { recursive: true, force: true })
  await mkdir(join(place, 'dev-mcp'), { recursive: true })
  await writeFile(join(place, 'dev-mcp/main.js'), "import '../../../agents.mjs'\n")
}

const unpack = (path: string, folder: string) =>
  new Promise<void>((resolve, reject) => {
    const args = ['-xzf', path, '-C', folder, '--strip-components=1']
    const child = spawn(tar, args, { stdio: 'ignore', windowsHide: true })
    child.once('error', reject)
    child.once('exit', (code) =>
      code === 0 ? resolve() : reject(new Error('The update could not be unpacked.')),
    )
  })
