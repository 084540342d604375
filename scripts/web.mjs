// The same page in an ordinary browser tab, without the host: files stay in the browser, requests leave from it. What
// asks a model is answered here, by the service or the model that the environment names.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { build } from './build.mjs'
import { sourceLoader } from './load-source.mjs'
import { prepare, root } from './setup.mjs'

await prepare()
await build()
const { preview } = await import('vite')
const loader = await sourceLoader()
const { aiRelay } = await loader.ssrLoadModule('/src/host/ai/web-relay.ts')
const key = randomUUID()
const relay = {
  name: 'ai-relay',
  configurePreviewServer: ({ middlewares }) => void middlewares.use(aiRelay(key)),
}
// 'mpa': an unknown address is an honest 404 and never the page.
const server = await preview({ configFile: join(root, 'vite.config.ts'), appType: 'mpa', plugins: [relay] })
server.printUrls()
const [address] = server.resolvedUrls.local
if (address)
  console.log(`  With the model of your environment, for this browser alone: ${address}?enter=${key}`)
