import { spawn } from 'node:child_process'
import { createHash, createPublicKey, verify } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { UpdateState } from '../../bridge/services/auto-update'
import { type Release, signedText } from './feed'

export type Progress = NonNullable<UpdateState['progress']>

export async function downloadPackage(
  { url, size }: Release,
  path: string,
  signal: AbortSignal,
  onProgress: (progress: Progress) => void,
): Promise<void> {
  const response = await fetch(url, { signal })
  if (!response.ok || !response.body) throw new Error(`The download server answered ${response.status}.`)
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
  await pipeline(response.body, counted, createWriteStream(path, { mode: 0o600 }))
}

/** Whether the file is what the holder of the private key has published as this version. */
export async function isGenuine(path: string, release: Release, publicKey: string): Promise<boolean> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(path), hash)
  if (hash.digest('hex') !== release.sha512) return false
  const key = createPublicKey(
    publicKey.includes('BEGIN')
      ? publicKey
      : { key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' },
  )
  return verify(null, Buffer.from(signedText(release)), key, Buffer.from(release.signature, 'base64'))
}

/** Puts the package's content in the place of the program's folder; that stays whole if anything fails. */
export async function replaceProgram(program: string, path: string): Promise<void> {
  const next = `${program}.next`
  const previous = `${program}.previous`
  await Promise.all([next, previous].map((folder) => rm(folder, { recursive: true, force: true })))
  await mkdir(next)
  await unpack(path, next)
  await rename(program, previous)
  try {
    await rename(next, program)
  } catch (error) {
    await rename(previous, program)
    throw error
  }
}

const unpack = (path: string, folder: string) =>
  new Promise<void>((resolve, reject) => {
    const tar = spawn('tar', ['-xzf', path, '-C', folder, '--strip-components=1'], { stdio: 'ignore' })
    tar.once('error', reject)
    tar.once('exit', (code) =>
      code === 0 ? resolve() : reject(new Error('The update could not be unpacked.')),
    )
  })
