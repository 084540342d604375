import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { findMariaDb } from '../../../../scripts/maria-db.mjs'

const program = findMariaDb()

/** Four times as fast as a disk. */
const memory = '/dev/shm'

export const hasMariaDb = program !== undefined

/**
 * Runs a script in a fresh database called "test" and answers the values of a query for JSON. A statement that fails
 * ends it. The server reads its input and listens nowhere.
 */
export function runOnMariaDb<Value>(script: string, query: string): Value[] {
  const folder = mkdtempSync(join(existsSync(memory) ? memory : tmpdir(), 'korrindal-mariadb-'))
  const result = join(folder, 'result')
  const options = [
    `--user=${userInfo().username}`,
    `--datadir=${folder}`,
    // Servers that start at once would remove each other's temporary tables.
    `--tmpdir=${folder}`,
    '--skip-grant-tables',
    // What would keep data safe over a crash takes most of the time.
    '--innodb-flush-method=nosync',
    '--innodb-flush-log-at-trx-commit=0',
    '--innodb-doublewrite=0',
    '--innodb-fast-shutdown=2',
    '--innodb-log-file-size=8M',
  ]
  const database = 'SET NAMES utf8mb4;\nCREATE DATABASE test CHARACTER SET utf8mb4;\nUSE test;'
  const input = `${database}\n${script}\n${query} INTO OUTFILE '${result}' FIELDS ESCAPED BY '';\n`
  try {
    const { status, stderr } = spawnSync(program!, ['--no-defaults', '--bootstrap', ...options], {
      input,
      encoding: 'utf8',
    })
    const failure = /^ERROR.*/m.exec(stderr)?.[0]
    if (failure || status !== 0) throw new Error(failure ?? stderr)
    const lines = readFileSync(result, 'utf8').split('\n').slice(0, -1)
    return lines.map((line) => JSON.parse(line))
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
