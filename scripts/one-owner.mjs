// A folder that only one process may change at a time: the user's data, and the packages and the build of a clone.
import { createHash } from 'node:crypto'
import { mkdirSync, openSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

/** @typedef {{ first: true, release(): void } | { first: false, said: string }} Claim */

/**
 * The first gets the folder, which is made for it, until it lets go or ends; others hear what it says.
 *
 * @param {string} folder
 * @param {() => Promise<string>} onSecond answers the line that others hear
 * @param {{ patience?: number }} [options] how many milliseconds others wait for it; 0 for as long as it takes
 * @returns {Promise<Claim>}
 */
export async function claimFolder(folder, onSecond, { patience = 5000 } = {}) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = socketPath(folder)
  const server = createServer((client) => {
    client.on('error', () => {})
    onSecond().then(
      (line) => client.end(line),
      () => client.destroy(),
    )
  })
  /** @returns {Promise<Claim | undefined>} */
  const claim = async () => {
    if (await listen(server, path)) return { first: true, release: () => void server.close() }
    const said = await knock(path, patience)
    return said === undefined ? undefined : { first: false, said }
  }
  return (await claim()) ?? (await afterCrash(path, claim)) ?? { first: false, said: '' }
}

/**
 * Nobody answers: a crash left the socket behind. One start at a time may look again and remove it, or a second one
 * would remove what the first has just put in its place.
 *
 * @param {string} path
 * @param {() => Promise<Claim | undefined>} claim
 */
async function afterCrash(path, claim) {
  if (process.platform === 'win32') return claim()
  const guard = `${path}.guard`
  /** @type {import('node:net').Socket[]} */
  const waiting = []
  const server = createServer((client) => void waiting.push(client.on('error', () => {})))
  while (!(await listen(server, guard))) {
    // Who guards it lets go when it has done.
    await knock(guard, 5000)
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

/**
 * Left without an owner; but a new one exists for a moment before it answers.
 *
 * @param {string} path
 * @returns {Promise<boolean>}
 */
async function isDead(path) {
  await pause(50)
  return new Promise((resolve) => {
    const client = connect(path, () => {
      client.destroy()
      resolve(false)
    })
    client.on('error', (error) => resolve('code' in error && error.code === 'ECONNREFUSED'))
  })
}

/** @param {string} folder */
function socketPath(folder) {
  const name = `korrindal-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const beside = join(folder, 'instance.sock')
  // Socket paths end at some 100 bytes, and in a folder that all users share another one could come first.
  if (Buffer.byteLength(beside) < 90) return beside
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`
  return join(tmpdir(), `${name}.sock`)
}

/**
 * @param {import('node:net').Server} server
 * @param {string} path
 * @returns {Promise<boolean>}
 */
const listen = (server, path) =>
  new Promise((resolve, reject) => {
    const failed = (/** @type {NodeJS.ErrnoException} */ error) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error)
    server.once('error', failed)
    server.listen(path, () => {
      server.off('error', failed)
      resolve(true)
    })
  })

/**
 * @param {string} path
 * @param {number} patience
 * @returns {Promise<string | undefined>}
 */
const knock = (path, patience) =>
  new Promise((resolve) => {
    let said = ''
    const client = connect(path)
    client.setTimeout(patience, () => client.destroy())
    client.on('data', (data) => {
      said += data
    })
    client.on('end', () => resolve(said))
    client.on('error', () => resolve(undefined))
    client.on('close', () => resolve(undefined))
  })
