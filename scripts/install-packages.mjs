import { spawn } from 'node:child_process'
import { rmSync, statfsSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Ends with the sentence that helps unless the folder's disk has so many megabytes left. */
export function needRoom(folder, megabytes) {
  const { bavail, bsize } = statfsSync(folder)
  const free = Math.floor((bavail * bsize) / 1e6)
  if (free < megabytes) tellOfRoom(`${free} MB are free; it takes ${megabytes}.`)
}

function tellOfRoom(figures) {
  console.error(`There is no room on the disk to install Korrindal. ${figures} Make room and start again.`)
  process.exit(1)
}

/** A dead proxy or registry is told within seconds, not minutes. */
const impatient = ['--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=5000', '--fetch-timeout=60000']

/** Whether the registry is there at all: npm would ask it for each package, and be silent for a quarter of an hour. */
const greeting = ['ping', '--fetch-retries=0', '--fetch-timeout=15000', '--loglevel=error']

const silenceIn = (said) =>
  /\b(ECONN\w+|ENOTFOUND|EAI_AGAIN|\w*TIMEDOUT|\w*TIMEOUT|E407|E50\d|network timeout)\b/.exec(said)?.[0]

/** Asks npm for the packages of the lock file, or ends with the sentence that helps. */
export async function installPackages(root, { isFresh, isSmall }) {
  console.log(
    isFresh ? 'Installing packages. The first time this takes about a minute…' : 'Installing packages…',
  )
  // Else the environment decides whether tests get theirs.
  const which = isSmall ? '--omit=dev' : '--include=dev'
  const command = [
    ...npm,
    isFresh ? 'ci' : 'install',
    which,
    '--no-fund',
    '--no-audit',
    '--loglevel=error',
    ...impatient,
  ]
  const greeted = await runToItsEnd([...npm, ...greeting], root)
  // Some registries know no greeting, and answer all the same.
  const { code, said, isStopped } = silenceIn(greeted.said) ? greeted : await runToItsEnd(command, root)
  if (isStopped || greeted.isStopped) process.exit(130)
  if (code === 0) return
  // Half of the packages are of no use, and fill a disk that may be full.
  if (isFresh) rmSync(join(root, 'node_modules'), { recursive: true, force: true })
  if (said.includes('ENOSPC')) tellOfRoom('It is full now.')
  const silence = silenceIn(said)
  console.error(
    silence
      ? `The npm registry does not answer (${silence}). Check the connection, and the proxy if npm is told to use one ("npm config list"), and start again.`
      : `${said.trim()}\nThe packages could not be installed; npm says why above.`,
  )
  process.exit(1)
}

/**
 * How npm is started. On Windows its command is a script of a shell, which would stand between us: it passes on no signal,
 * and Node warns of it.
 */
export const npm = process.platform === 'win32' ? [process.execPath, npmScript()] : ['npm']

function npmScript() {
  const { npm_execpath: starter = '' } = process.env
  // Who was started by another package manager has its name there.
  if (starter.endsWith('npm-cli.js')) return starter
  return join(dirname(process.execPath), 'node_modules', 'npm', 'bin', 'npm-cli.js')
}

/**
 * Who stops it wants the prompt back, where npm would first install to its end. It can be killed, as the next start
 * begins anew; but whoever returned before its end would start again in the middle of it.
 */
async function runToItsEnd([program, ...args], cwd) {
  let isStopped = false
  const child = spawn(program, args, { cwd, stdio: ['ignore', 'inherit', 'pipe'] })
  const stop = () => {
    isStopped = true
    child.kill('SIGKILL')
  }
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  for (const signal of signals) process.on(signal, stop)
  let said = ''
  child.stderr.on('data', (data) => {
    said += data
  })
  const code = await new Promise((resolve) => {
    child.on('error', (error) => {
      said += `${program} can't be started: ${error.message}`
      resolve(1)
    })
    child.on('close', resolve)
  })
  for (const signal of signals) process.off(signal, stop)
  return { code, said, isStopped }
}
