import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { EventChannel, Events, Payload, Reply, RequestChannel } from '../../bridge/contract'
import type { TransportOptions } from '../../request/model/transport-options'
import { Host } from '../host'
import type { Shell } from '../shell'

/** A host on a fresh data folder, or on that of an earlier one, with a shell that agrees to everything. */
export function hostForTests(folder = mkdtempSync(join(tmpdir(), 'korrindal-host-'))) {
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const shell = {
    openExternal: vi.fn(async (_url: string) => true),
    openPath: vi.fn(async () => true),
    revealPath: vi.fn(async () => true),
    close: vi.fn(async () => {}),
  }
  const host = new Host(folder, shell as unknown as Shell)
  /** Lets requests leave the machine as the user's settings would say. */
  const route = ({ proxy, tls }: TransportOptions) =>
    writeFileSync(join(folder, 'settings.json'), JSON.stringify({ proxy, tls, strictSSL: tls?.strictSSL }))
  /** Asks as a window would that nobody keeps. */
  const ask = <C extends RequestChannel>(channel: C, payload?: Payload<C>) =>
    windowOf(host).ask(channel, payload)
  return { host, shell, folder, ask, route }
}

/** A window that stays, or a tab of the user's own browser at this address. It hears the host's events, and can leave. */
export function windowOf(host: Host, address?: string) {
  const waiting = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>()
  const heard: { event: string; payload?: unknown }[] = []
  const connection = host.connect((message) => {
    if ('event' in message) heard.push(message)
    else if ('failure' in message) waiting.get(message.id)?.reject(new Error(message.failure))
    else waiting.get(message.id)?.resolve(message.answer)
  }, address)
  return {
    ask: <C extends RequestChannel>(channel: C, payload?: Payload<C>) =>
      new Promise<Reply<C>>((resolve, reject) => {
        const id = waiting.size + 1
        waiting.set(id, { resolve: resolve as (answer: unknown) => void, reject })
        void connection.receive({ id, channel, payload })
      }),
    heard: <C extends EventChannel>(channel: C) =>
      heard.filter(({ event }) => event === channel).map(({ payload }) => payload as Events[C]),
    leave: connection.leave,
  }
}
