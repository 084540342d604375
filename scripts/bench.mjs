// Every file of bench/ named *.bench.ts exports `run`, which answers its figures. Judges none of them; fails only when
// something could not be measured.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { build } from './build.mjs'
import { sourceLoader } from './load-source.mjs'
import { prepare, root } from './setup.mjs'

await prepare({ forTests: true })
await build()
const loader = await sourceLoader()
const only = process.argv[2] ?? ''
let isWhole = true
for (const file of readdirSync(join(root, 'bench')).sort()) {
  if (!file.endsWith('.bench.ts') || !file.includes(only)) continue
  console.log(`\n${file.replace('.bench.ts', '')}`)
  try {
    const { run } = await loader.ssrLoadModule(join(root, 'bench', file))
    for (const { name, ms, ratio, note } of await run()) {
      const times = ratio === undefined ? '' : `${ratio.toFixed(2)}x`
      console.log(`  ${name.padEnd(64)} ${ms.toFixed(1).padStart(9)} ms ${times.padStart(9)}  ${note ?? ''}`)
    }
  } catch (error) {
    console.error(`  could not be measured: ${error.stack}`)
    isWhole = false
  }
}
process.exit(isWhole ? 0 : 1)
