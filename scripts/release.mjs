// Packs the built program as a signed update, with the feed's entry beside it:
//   node scripts/release.mjs <private key file> <folder of the feed> [stable|beta] [file with release notes]
// Make a key with: openssl genpkey -algorithm ed25519 -out key.pem
import { execFileSync } from 'node:child_process'
import { createHash, sign } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from './build.mjs'
import { prepare, root } from './setup.mjs'

/** `program` is the built program's folder, `feed` the folder that the feed's address serves. */
export function release({ program, feed, version, key, channel = 'stable', notes = '' }) {
  const file = `korrindal-${version}.tgz`
  mkdirSync(feed, { recursive: true })
  execFileSync('tar', ['-czf', join(feed, file), '-C', program, '.'])
  const content = readFileSync(join(feed, file))
  const sha512 = createHash('sha512').update(content).digest('hex')
  const signature = sign(null, Buffer.from(`korrindal ${version} ${sha512}`), key).toString('base64')
  const entry = { version, notes, file, size: content.length, sha512, signature }
  writeFileSync(join(feed, `${channel}.json`), `${JSON.stringify(entry, null, 2)}\n`)
  return entry
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const [keyFile, feed, channel, notesFile] = process.argv.slice(2)
  if (!keyFile || !feed) throw new Error('Name the private key file and the folder of the feed.')
  prepare()
  await build()
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const notes = notesFile ? readFileSync(notesFile, 'utf8') : ''
  const { file } = release({
    program: join(root, 'build'),
    feed,
    version,
    key: readFileSync(keyFile, 'utf8'),
    channel,
    notes,
  })
  console.log(`${file} is ready in ${feed}.`)
}
