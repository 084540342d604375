import { createHash } from 'node:crypto'
import { mkdirSync, openSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

/** Settings, documents and drafts have one owner, so a second start only wakes the first. */
export type Instance = { first: true; release(): void } | { first: false; said: string }

/** Makes the folder, too. `onSecondStart` answers a line that the second start prints. */
export async function claimInstance(folder: string, onSecondStart: () => Promise<string>): Promise<Instance> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = socketPath(folder)
  const server = createServer((client) => {
    client.on('error', () => {})
    onSecondStart().then(
      (line) => client.end(line),
      () => client.destroy(),
    )
  })
  const claim = async (): Promise<Instance | undefined> => {
    if (await listen(server, path)) return { first: true, release: () => void server.close() }
    const said = await knock(path)
    return said === undefined ? undefined : { first: false, said }
  }
  return (await claim()) ?? (await afterCrash(path, claim)) ?? { first: false, said: '' }
}

/**
 * Nobody answers: a crash left the socket behind. One start at a time may look again and remove it, or a second one
 * would remove what the first has just put in its place.
 */
async function afterCrash(
  path: string,
  claim: () => Promise<Instance | undefined>,
): Promise<Instance | undefined> {
  if (process.platform === 'win32') return claim()
  const guard = `${path}.guard`
  const waiting: Socket[] = []
  const server = createServer((client) => void waiting.push(client.on('error', () => {})))
  while (!(await listen(server, guard))) {
    // Who guards it lets go when it has done.
    await knock(guard)
    if (await isDead(guard)) rmSync(guard, { force: true })
  }
  try {
    if (await isDead(path)) rmSync(path, { force: true })
    return await claim()
  } finally {
    server.close()
    for (const client of waiting) client.end()
  }
}

/** Left without an owner; but a new one exists for a moment before it answers. */
async function isDead(path: string): Promise<boolean> {
  await pause(50)
  return new Promise((resolve) => {
    const client = connect(path, () => {
      client.destroy()
      resolve(false)
    })
    client.on('error', ({ code }: NodeJS.ErrnoException) => resolve(code === 'ECONNREFUSED'))
  })
}

function socketPath(folder: string): string {
  const name = `korrindal-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const beside = join(folder, 'instance.sock')
  // Socket paths end at some 100 bytes, and in a folder that all users share another one could come first.
  if (Buffer.byteLength(beside) < 90) return beside
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`
  return join(tmpdir(), `${name}.sock`)
}

const listen = (server: Server, path: string) =>
  new Promise<boolean>((resolve, reject) => {
    const failed = (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error)
    server.once('error', failed)
    server.listen(path, () => {
      server.off('error', failed)
      resolve(true)
    })
  })

const knock = (path: string) =>
  new Promise<string | undefined>((resolve) => {
    let said = ''
    const client = connect(path)
    client.setTimeout(5000, () => client.destroy())
    client.on('data', (data) => {
      said += data
    })
    client.on('end', () => resolve(said))
    client.on('error', () => resolve(undefined))
    client.on('close', () => resolve(undefined))
  })
