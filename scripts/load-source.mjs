// Imports modules of the project, also those that they load when they need them.
import { root } from './setup.mjs'

export async function sourceLoader() {
  const { createServer } = await import('vite')
  return createServer({
    root,
    configFile: false,
    appType: 'custom',
    logLevel: 'error',
    server: { middlewareMode: true, watch: null, hmr: false, ws: false },
    optimizeDeps: { noDiscovery: true },
  })
}
