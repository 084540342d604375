// The application with a page that reloads while you edit it. A change of the host needs a new start.
import { readdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { needBrowser } from './browser.mjs'
import { build } from './build.mjs'
import { prepare, root } from './setup.mjs'

needBrowser()
await prepare({ forTests: true })
await build(['window', 'host', 'engine', 'devMcp', 'specprobe'])
const { createServer } = await import('vite')
const vite = await createServer({ configFile: join(root, 'vite.config.ts'), appType: 'mpa' })
await vite.listen()
for (const page of readdirSync(join(root, 'src')).filter((name) => /(?<!index)\.html$/.test(name))) {
  console.log(vite.resolvedUrls?.local[0] + page)
}
const { start } = await import(pathToFileURL(join(root, 'build/host/main.js')).href)
await start({
  develop: {
    serve: vite.middlewares,
    index: async (url) => vite.transformIndexHtml(url, await readFile(join(root, 'src/index.html'), 'utf8')),
  },
})
