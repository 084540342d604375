import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { Payload, Reply, RequestChannel } from '../../bridge/contract'
import { Host } from '../host'
import type { Shell } from '../shell'

/** A host on a fresh data folder, or on that of an earlier one, with a shell that agrees to everything. */
export function hostForTests(folder = mkdtempSync(join(tmpdir(), 'korrindal-host-'))) {
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const shell = {
    openExternal: vi.fn(async () => true),
    openPath: vi.fn(async () => true),
    revealPath: vi.fn(async () => true),
    close: vi.fn(async () => {}),
  }
  const host = new Host(folder, shell as unknown as Shell)
  /** Asks as a window would. */
  const ask = <C extends RequestChannel>(channel: C, payload?: Payload<C>) =>
    new Promise<Reply<C>>((resolve, reject) => {
      const window = host.connect((message) => {
        if ('answer' in message) resolve(message.answer as Reply<C>)
        else if ('failure' in message) reject(new Error(message.failure))
      })
      void window.receive({ id: 1, channel, payload })
    })
  return { host, shell, folder, ask }
}
