/*
 * Connects a client to the server inside one process and reads the hints in its list of tools. No
 * tool is run, so an empty context is enough.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, test } from 'vitest'
import { createDevMcpServer } from './create-server'

test('a client is told which tools may delete something, and asks its user before those', async () => {
  const client = new Client({ name: 'agent', version: '1' })
  const [one, other] = InMemoryTransport.createLinkedPair()
  // Both sides connect at the same time, since the client's side is done only when the server has
  // answered it.
  await Promise.all([createDevMcpServer({} as never).connect(one), client.connect(other)])
  const { tools } = await client.listTools()
  const those = (hint: 'destructiveHint' | 'readOnlyHint') =>
    tools.filter(({ annotations }) => annotations?.[hint]).map(({ name }) => name)
  expect(those('destructiveHint')).toEqual(
    expect.arrayContaining(['send_request', 'run_contract_tests', 'run_scenario', 'delete_scenario']),
  )
  expect(those('readOnlyHint')).toEqual(expect.arrayContaining(['spec_overview', 'list_scenarios']))
  // A tool must not carry both hints, as they contradict each other.
  expect(those('readOnlyHint').filter((name) => those('destructiveHint').includes(name))).toEqual([])
  await client.close()
})
