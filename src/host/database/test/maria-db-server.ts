/*
 * Runs a throwaway MariaDB server for a test. `startMariaDb` fills a new data folder, starts the
 * server on it, waits until its log says that it takes connections, and runs the caller's script
 * as root. All its files lie in one temporary folder, which `stop` deletes, so the caller has to
 * call `stop` at the end. Check `hasMariaDb` first: the start relies on the program having been
 * found.
 */
import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { createConnection } from 'mysql2/promise'
import { freePort } from '../../../../e2e/servers/free-port'
import { findMariaDb } from '../../../../scripts/maria-db.mjs'
import { fixture } from '../../protocol/test/servers'

const program = findMariaDb()

export const hasMariaDb = program !== undefined

/** Four times as fast as a disk. */
const memory = '/dev/shm'

/** A server with accounts and a certificate for 127.0.0.1, on a free port there. It has run `script`. */
export async function startMariaDb(script: string): Promise<{ port: number; stop(): Promise<void> }> {
  const folder = mkdtempSync(join(existsSync(memory) ? memory : tmpdir(), 'korrindal-mariadb-'))
  const { username } = userInfo()
  // A server that starts removes what others have in a folder for temporary tables that they share.
  const [data, temporary] = [join(folder, 'data'), join(folder, 'temporary')]
  for (const each of [data, temporary]) mkdirSync(each)
  // Installation and server share these, so that the server opens the very data that was
  // installed. `--no-defaults` has to be the first option, or it isn't accepted.
  const about = ['--no-defaults', `--datadir=${data}`, `--tmpdir=${temporary}`, `--user=${username}`]
  execFileSync(
    'mariadb-install-db',
    [...about, '--skip-test-db', '--auth-root-authentication-method=normal'],
    {
      stdio: 'ignore',
    },
  )
  const port = await freePort()
  const server = spawn(
    program!,
    [
      ...about,
      `--port=${port}`,
      '--bind-address=127.0.0.1',
      `--socket=${join(folder, 'socket')}`,
      `--ssl-cert=${fixture('certificate.pem')}`,
      `--ssl-key=${fixture('key.pem')}`,
      '--innodb-flush-method=nosync',
      '--innodb-flush-log-at-trx-commit=0',
    ],
    { stdio: ['ignore', 'ignore', 'pipe'] },
  )
  // Listens from the beginning, so an early exit isn't missed. Both the wait below and `stop`
  // build on it.
  const ended = new Promise<void>((done) => server.once('exit', () => done()))
  let log = ''
  // A chunk may end in the middle of the phrase, so the search covers the whole log so far. An
  // exit before that fails with the log as its message; a later one changes nothing, as the
  // promise is settled.
  await new Promise<void>((ready, failed) => {
    server.stderr.on('data', (text) => {
      log += text
      if (log.includes('ready for connections')) ready()
    })
    void ended.then(() => failed(new Error(log)))
  })
  const stop = async () => {
    server.kill('SIGKILL')
    // The folder goes only after the process has ended, since a living server could still write
    // into it.
    await ended
    rmSync(folder, { recursive: true, force: true })
  }
  const root = await createConnection({ host: '127.0.0.1', port, user: 'root', multipleStatements: true })
  try {
    await root.query(script)
  } catch (error) {
    // Nobody else could.
    await stop()
    throw error
  }
  await root.end()
  return { port, stop }
}
