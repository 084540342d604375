// The same page in an ordinary browser tab, without the host: files stay in the browser, requests leave from it. What
// asks a model is answered here, by the service or the model that the environment names.
import { join } from 'node:path'
import { build } from './build.mjs'
import { sourceLoader } from './load-source.mjs'
import { prepare, root } from './setup.mjs'

await prepare()
await build()
const { preview } = await import('vite')
const loader = await sourceLoader()
const { aiRelay } = await loader.ssrLoadModule('/src/host/ai/web-relay.ts')
const relay = {
  name: 'ai-relay',
  configurePreviewServer: ({ middlewares }) => void middlewares.use(aiRelay()),
}
// 'mpa': an unknown address is an honest 404 and never the page.
const server = await preview({ configFile: join(root, 'vite.config.ts'), appType: 'mpa', plugins: [relay] })
server.printUrls()
