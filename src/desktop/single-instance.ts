import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Settings, documents and drafts have one owner, so a second start only wakes the first. */
export type Instance = { first: true; release(): void } | { first: false; said: string }

/** `onSecondStart` answers a line that the second start prints. */
export async function claimInstance(folder: string, onSecondStart: () => Promise<string>): Promise<Instance> {
  const path = socketPath(folder)
  const server = createServer((client) => {
    client.on('error', () => {})
    onSecondStart().then(
      (line) => client.end(line),
      () => client.destroy(),
    )
  })
  if (await listen(server, path)) return owner(server)
  const said = await knock(path)
  if (said !== undefined) return { first: false, said }
  // Nobody answers: a crash left the socket behind.
  if (process.platform !== 'win32') rmSync(path, { force: true })
  if (await listen(server, path)) return owner(server)
  return { first: false, said: (await knock(path)) ?? '' }
}

const owner = (server: Server): Instance => ({ first: true, release: () => void server.close() })

function socketPath(folder: string): string {
  const name = `korrindal-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const beside = join(folder, 'instance.sock')
  // Socket paths end at some 100 bytes.
  return Buffer.byteLength(beside) < 100
    ? beside
    : join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `${name}.sock`)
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
