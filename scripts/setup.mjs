// What every command needs first. Only Node's own modules: this runs before `npm install`.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

export const root = resolve(import.meta.dirname, '..')

const withoutTests = ' without tests'

/** The script behind a package's command, so that no shell and no PATH is needed to run it. */
export const tool = (name, command) => join(root, 'node_modules', name, 'bin', command)

/**
 * Checks Node and installs the packages of the lock file, once per lock file. Tests and benches need twice as many as
 * the program itself: `forTests` brings those too, and they stay.
 */
export function prepare({ forTests = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Korrindal needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
    process.exit(1)
  }
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const stamp = join(root, 'node_modules', '.korrindal-installed')
  const installed = existsSync(stamp) ? readFileSync(stamp, 'utf8') : ''
  if (installed === wanted || (!forTests && installed === wanted + withoutTests)) return
  console.log('Installing packages…')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  // Only a fresh clone starts from nothing; a later change of packages adds what is missing.
  const isFresh = !existsSync(join(root, 'node_modules'))
  const isSmall = !forTests && (isFresh || installed.endsWith(withoutTests))
  const how = [isFresh ? 'ci' : 'install', ...(isSmall ? ['--omit=dev'] : [])]
  const { status } = spawnSync(npm, [...how, '--no-fund', '--no-audit', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (status !== 0) {
    console.error(
      'The packages could not be installed. Check the connection to the npm registry and try again.',
    )
    process.exit(1)
  }
  writeFileSync(stamp, wanted + (isSmall ? withoutTests : ''))
}
