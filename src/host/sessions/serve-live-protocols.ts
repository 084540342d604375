/*
 * Registers the handlers for sessions, discovery and agent calls with the host, adds one that
 * tells the policy for local programs, and has those programs killed at shutdown.
 */
import { answering } from '../answering'
import type { Host } from '../host'
import { killLocalPrograms } from '../local-programs'
import { policyPath, readStdioPolicy } from './mcp/stdio-policy'
import { serveA2a } from './serve-a2a'
import { serveDiscovery } from './serve-discovery'
import { serveSessions } from './serve-sessions'

/** The protocols that are more than one request and one answer. */
export function serveLiveProtocols(host: Host): void {
  serveSessions(host)
  serveDiscovery(host)
  serveA2a(host)
  // Reading writes the policy file if there is none, so the path told here leads to a file that
  // can be edited.
  host.handle('mcp:stdio-policy', () =>
    answering(async () => ({ ...(await readStdioPolicy(host.folder)), path: policyPath(host.folder) })),
  )
  host.onShutdown(killLocalPrograms)
}
