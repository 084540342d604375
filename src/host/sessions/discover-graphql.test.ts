/*
 * Checks that a GraphQL server's answer becomes a schema or a readable error, and that the
 * connection is closed exactly once either way.
 */
import { expect, test, vi } from 'vitest'
import { openFetch } from '../network/open-fetch'
import { discoverGraphql } from './discover-graphql'

vi.mock('../network/open-fetch', () => ({ openFetch: vi.fn() }))

test.each([
  ['{"data": {"__schema": {"types": []}}}', ''],
  ['{"errors": [{"message": "Introspection is switched off."}]}', 'Introspection is switched off.'],
  ['<!doctype html><title>Welcome</title>', 'A web page came back'],
  ['{}', 'without a schema (HTTP 200)'],
])('the line to a GraphQL server ends with its answer %s', async (text, problem) => {
  const close = vi.fn()
  // No network is used: a prepared response takes its place. Its status is 200 by default, which
  // the last row's message relies on.
  vi.mocked(openFetch).mockResolvedValue({ fetch: async () => new Response(text), close } as never)
  const asked = discoverGraphql({ endpoint: 'http://a.test' } as never, new AbortController().signal)
  if (problem) await expect(asked).rejects.toThrow(problem)
  else expect(await asked).toEqual({ introspection: { raw: { types: [] } } })
  expect(close).toHaveBeenCalledOnce()
})
