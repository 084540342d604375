/*
 * Sets up the MCP server for a document and joins it to a client in the same process, without a
 * network. What `agentTools` answers is a function that calls a tool by name and gives its text,
 * so a test sees what an agent would. `written` makes the document's file that such a test starts
 * from.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, onTestFinished } from 'vitest'
import type { JsonObject } from '../../../base/record'
import { Mocks } from '../../mock/mocks'
import type { RequestEngine } from '../../protocol/request-engine'
import { hostForTests } from '../../test/host-for-tests'
import { longestAnswer } from '../answer-size'
import { createDevMcpServer } from '../create-server'
import { Documentation } from '../documentation'
import { Specification } from '../specification'

/** The tools as an agent has them, for a document on the disk. */
export async function agentTools(
  engine: RequestEngine,
  path: string,
  baseUrl = '',
  { folder } = hostForTests(),
  mocks = new Mocks(),
) {
  // Registers with the running test, so `agentTools` has to be called inside one.
  onTestFinished(() => mocks.stop())
  const specification = new Specification(path)
  const server = createDevMcpServer({
    specification,
    baseUrl,
    engine,
    folder,
    mocks,
    documentation: new Documentation(folder),
    startedMocks: new Map(),
  })
  const client = new Client({ name: 'agent', version: '1' })
  const [one, other] = InMemoryTransport.createLinkedPair()
  // Both at once: the client's `connect` waits for the server to answer its `initialize`.
  await Promise.all([server.connect(one), client.connect(other)])
  return async (name: string, args: JsonObject = {}): Promise<string> => {
    const { isError, content } = await client.callTool({ name, arguments: args })
    const text = (content as { text: string }[]).map((each) => each.text).join('\n')
    // Comes before the look at `isError`, so that errors keep to the limit too.
    expect(text.length, name).toBeLessThanOrEqual(longestAnswer)
    // A failed tool answers normally in MCP; thrown, it can be expected with `rejects`.
    if (isError) throw new Error(text)
    return text
  }
}

/**
 * Writes the document as JSON and answers the path, which `agentTools` takes.
 */
export function written(document: unknown): string {
  const path = join(hostForTests().folder, 'api.json')
  writeFileSync(path, JSON.stringify(document))
  return path
}
