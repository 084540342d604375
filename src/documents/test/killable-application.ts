import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { build } from 'vite'
import { vi } from 'vitest'
import { granted } from '../../bridge/answers'
import type { ToWindow } from '../../bridge/line'
import { createServices, type WindowFacts } from '../../bridge/services'
import { createDocumentDrafts } from '../document-drafts'
import { createDocumentStore } from '../document-store'
import { createDocumentRecords } from '../records/document-records'
import { hostRecords } from '../records/host-records'
import type { crashingDatabase } from './crashing-database'

/** Native code can't be bundled. */
const keyStore = createRequire(import.meta.url).resolve('@napi-rs/keyring')

/** Bundles the true host, so that a process of its own starts in a moment. Answers its script. */
export async function buildHost(folder: string): Promise<string> {
  await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    ssr: { noExternal: true },
    resolve: { alias: { '@napi-rs/keyring': keyStore } },
    build: {
      outDir: folder,
      target: 'node20',
      ssr: 'src/host/documents/test/document-host.ts',
      rolldownOptions: { external: [keyStore], output: { entryFileNames: 'host.js' } },
    },
  })
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  return join(folder, 'host.js')
}

/** The true store on the true host; only the window and its database are played. */
export async function openApplication(
  hostScript: string,
  home: string,
  storage: ReturnType<typeof crashingDatabase>,
) {
  const host: ChildProcess = fork(hostScript, [home])
  await once(host, 'message')
  const waiting = new Map<number, (answer: unknown) => void>()
  const listeners = new Map<string, (payload: unknown) => void>()
  let lastId = 0
  host.on('message', (message: ToWindow) => {
    if ('event' in message) listeners.get(message.event)?.(message.payload)
    else if ('answer' in message) waiting.get(message.id)?.(message.answer)
  })
  const services = createServices(
    {
      request: (channel, payload) =>
        new Promise((resolve) => {
          waiting.set(++lastId, resolve)
          if (host.connected) host.send({ id: lastId, channel, payload }, () => {})
        }),
      notify: () => {},
      listen: (event, callback) => {
        listeners.set(event, callback)
        return () => listeners.delete(event)
      },
    },
    {} as WindowFacts,
  )
  vi.stubGlobal('window', services)

  const { database, crash } = storage.connect()
  await services.recordsApi.workHere(0)
  const records = hostRecords(services.recordsApi, database)
  const drafts = createDocumentDrafts({
    records,
    needsText: ({ path, dirty }) => !path || dirty,
    storeFile: async ({ id, hash }) =>
      granted(await services.workspaceApi.storeText({ id, hash: hash! })).pieces,
    onWritten: () => {},
  })
  const store = createDocumentStore(drafts)
  await store.getState().initialize()
  services.workspaceApi.onDocumentChanged((change) => store.getState().diskChanged(change))
  return {
    services,
    store,
    /** What stands beside the texts. */
    records: createDocumentRecords(records, () => {}),
    flush: drafts.flush,
    /** Both processes end in the middle of whatever they do. */
    async kill() {
      crash()
      listeners.clear()
      waiting.clear()
      host.kill('SIGKILL')
      await once(host, 'exit')
    },
  }
}
