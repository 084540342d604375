// Sets up what is missing, checks types and style, builds, and runs every test. Arguments go to the test runner.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { needBrowser } from './browser.mjs'
import { installOnDebian } from './debian.mjs'
import { findMariaDb } from './maria-db.mjs'
import { prepare, root } from './setup.mjs'

const KORRINDAL_BROWSER = needBrowser()
await prepare({ forTests: true })
// Where it can't be had, the tests that need it are skipped and say so.
if (!findMariaDb())
  installOnDebian(
    'MariaDB, which runs the SQL that tests generate',
    'mariadb-server-core',
    'mariadb-client-core',
  )
const run = async (...args) => {
  const [code] = await once(
    spawn(process.execPath, args, {
      cwd: root,
      stdio: ['ignore', 'inherit', 'inherit'],
      // A library built for production lacks what tests ask of it.
      env: { ...process.env, NODE_ENV: undefined, KORRINDAL_BROWSER },
    }),
    'exit',
  )
  return code ?? 1
}

const given = process.argv.slice(2)
const [checked, built] = await Promise.all([
  given.length > 0 ? 0 : run('scripts/check.mjs'),
  // In a process of its own: the bundler declares a production environment, and tests want another.
  run('scripts/build.mjs'),
])
const tested = built || (await run(join(root, 'node_modules/vitest/vitest.mjs'), 'run', ...given))
process.exitCode = checked || tested
