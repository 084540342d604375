/*
 * Starts one local server for a whole test run and provides its address to the tests as
 * `builderPages`. The first request triggers the build, whose output stays in memory and is served
 * by file name. The function that `setup` returns closes the server.
 */
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import mimeTypes from 'mime-types'
import { build, type Rolldown } from 'vite'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  // Gives the key its type, for `provide` below as well as for `inject` in the tests.
  interface ProvidedContext {
    builderPages: string
  }
}

/** What tests import into a page: `/assets/console-store.js` gives the very store that the page uses. */
const modules = ['debugger/session/open-debug-session.ts', 'tools/console/console-store.ts']

/** Serves the pages of `src/` to all tests of a run. The first one that asks has them built, in memory. */
export default async function setup({ provide }: TestProject) {
  let built: ReturnType<typeof buildPages> | undefined
  const server = createServer(async (request, response) => {
    const name = new URL(request.url!, 'http://localhost').pathname.slice(1) || 'index.html'
    try {
      // Keeps the promise and not its result, so requests that come during the build share it. A
      // failed build is kept too and answers each later request with a 500.
      built ??= buildPages()
      const file = (await built).get(name)
      if (!file) return response.writeHead(404).end(`There is no ${name}`)
      response.setHeader('content-type', mimeTypes.lookup(name) || 'application/octet-stream')
      response.end(file.type === 'chunk' ? file.code : file.source)
    } catch (error) {
      response.writeHead(500).end(String(error))
    }
  })
  // Port 0 lets the system choose a free one, which is known only after `listening`.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  provide('builderPages', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  return () => server.close()
}

async function buildPages() {
  const root = resolve(import.meta.dirname, '..')
  const pages = readdirSync(join(root, 'src')).filter((name) => name.endsWith('.html'))
  // Pages and modules go through one build, so that they share the code they have in common. Names
  // without a hash and preserved exports let a test import a module by a fixed path.
  const { output } = (await build({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: {
      write: false,
      minify: false,
      rolldownOptions: {
        input: [...pages, ...modules].map((name) => join(root, 'src', name)),
        preserveEntrySignatures: 'exports-only',
        output: { entryFileNames: 'assets/[name].js' },
      },
    },
  })) as Rolldown.RolldownOutput
  return new Map(output.map((file) => [file.fileName, file]))
}
