// The same page in an ordinary browser tab, without the host: files stay in the browser, requests leave from it.
import { join } from 'node:path'
import { build } from './build.mjs'
import { prepare, root } from './setup.mjs'

prepare()
await build()
const { preview } = await import('vite')
// 'mpa': an unknown address is an honest 404 and never the page.
const server = await preview({ configFile: join(root, 'vite.config.ts'), appType: 'mpa' })
server.printUrls()
