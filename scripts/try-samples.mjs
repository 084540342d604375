// Builds and runs the code samples against a local server, for each target whose tools this machine has.
// An argument narrows the targets: `npm run try-samples -- python`.
import { join } from 'node:path'
import { findBrowser } from './browser.mjs'
import { sourceLoader } from './load-source.mjs'
import { prepare, root } from './setup.mjs'

await prepare({ forTests: true })
const loader = await sourceLoader()
const { trySamples } = await loader.ssrLoadModule(join(root, 'src/snippets/test/try-samples.ts'))
const isSound = await trySamples(process.argv[2] ?? '', findBrowser())
process.exit(isSound ? 0 : 1)
