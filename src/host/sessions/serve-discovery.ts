/*
 * Answers two requests of the page: what a server offers, and which .proto files the user picks. A
 * discovery passes the credential guard, then gets its time limit, then goes to the client of its
 * protocol. A choice of files or of a folder comes back as paths together with the folders in
 * which their imports are looked up.
 */
import { opendir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { DiscoverOptions } from '../../bridge/services/discovery'
import type { DiscoveryResult } from '../../request/model/discovery-result'
import type { Routed } from '../../request/model/transport-options'
import { unlessAborted, withinTime } from '../abort-signals'
import { answering } from '../answering'
import type { Host } from '../host'
import { CredentialGuard } from '../network/credential-guard'
import { failureOf } from '../network/failure-text'
import { routed } from '../settings/stored-transport'
import { leavingWith } from './opening'

/** The page waits two minutes and can't call a discovery off. */
const longestDiscovery = 110_000
/** Somebody may choose the root of a disk. */
const mostEntries = 200_000

/** Tells the page what a server offers, and lets the user choose the definitions that a server keeps to itself. */
export function serveDiscovery(host: Host): void {
  host.handle('protocol:discover', async (options, caller) => {
    // Missing or 0 means the longest time, and more is cut down to it: 5000 stays 5000, 300000
    // becomes 110000.
    const patience = Math.min(options.timeoutMs || longestDiscovery, longestDiscovery)
    // Until the guard has let the call pass, the caller's leaving is the one signal that can stop
    // it, so `isLate` below can't be true yet.
    let stopped = caller.gone
    try {
      const guard = new CredentialGuard(options.home, (wish) => host.askForCredentials(caller, wish))
      await unlessAborted(stopped, guard.letPass(leavingWith(options)))
      // The clock starts here, after the guard: time that the user spends on a question about
      // credentials doesn't count against the server.
      stopped = withinTime(caller.gone, patience)
      return {
        success: true,
        discovery: await unlessAborted(stopped, discover(await routed(options, host.folder), stopped)),
      }
    } catch (error) {
      // Both signals are aborted when the window has gone. If the caller is still there, it was
      // the time that ran out.
      const isLate = stopped.aborted && !caller.gone.aborted
      return isLate
        ? { success: false, error: `The server has not answered within ${patience} ms (ETIMEDOUT).` }
        : failureOf(error)
    }
  })

  host.handle('protocol:select-proto', async ({ directory, title }, caller) => {
    const paths = await host.ask(
      caller,
      directory
        ? { kind: 'open-folder', title }
        : {
            kind: 'open-files',
            title,
            filters: [{ name: 'Protobuf', extensions: ['proto'] }],
            multiple: true,
          },
    )
    const folder = paths?.[0]
    // No list and an empty list both count as canceled, which is still a success.
    if (!folder) return { success: true, canceled: true }
    // Files from one folder name it once: /a/x.proto and /a/y.proto give the single include folder
    // /a.
    if (!directory) return { success: true, protoPaths: paths, includeDirs: [...new Set(paths.map(dirname))] }
    // Searching the folder can fail, for having too many entries or no definitions.
    return answering(async () => ({ protoPaths: await protoFilesIn(folder), includeDirs: [folder] }))
  })
}

/** Loads a protocol's client when it is first used. */
async function discover(options: Routed<DiscoverOptions>, stopped: AbortSignal): Promise<DiscoveryResult> {
  switch (options.protocol) {
    case 'graphql':
      return (await import('./discover-graphql')).discoverGraphql(options, stopped)
    case 'grpc':
      return (await import('./grpc/discover-grpc')).discoverGrpc(options, stopped)
    case 'mcp':
      return (await import('./mcp/discover-mcp')).discoverMcp(options, stopped)
  }
}

async function protoFilesIn(folder: string): Promise<string[]> {
  const found: string[] = []
  let seen = 0
  for await (const entry of await opendir(folder, { recursive: true })) {
    // Folders and other files count as well, since it is the walk that takes long, not the
    // matches. Entry 200001 ends it.
    if (++seen > mostEntries)
      throw new Error('This folder holds too many files. Choose the one with the definitions.')
    if (entry.isFile() && entry.name.endsWith('.proto')) found.push(join(entry.parentPath, entry.name))
  }
  if (found.length === 0) throw new Error('There are no .proto files in this folder.')
  // Sorted, because the order in which a disk lists its entries is not a fixed one.
  return found.sort()
}
