import { expect, test } from 'vitest'
import type { ScenarioDefinition } from '../plan/scenario-plan'
import { knownHosts } from './known-hosts'

const document = { paths: { '/a': { get: {} } } }
const config = { timeout: 1000, requester: {} } as never

test('a plan with scripts tests the hosts of all its rows and steps, and no others', () => {
  const scenario: ScenarioDefinition = {
    name: 'Shops',
    variables: { baseUrl: 'https://unused.test' },
    data: [{ baseUrl: 'https://one.test' }, { baseUrl: 'https://two.test' }],
    steps: [
      { ref: 'GET /a', request: { scripts: { test: '1' } } },
      { ref: 'GET /a', request: { serverUrl: 'https://three.test:8443/v1' } },
    ],
  }
  expect(knownHosts(scenario, document, config)?.sort()).toEqual(['one.test', 'three.test:8443', 'two.test'])
  const steps = [{ ref: 'GET /a' }]
  expect(knownHosts({ ...scenario, steps }, document, config), 'nobody could tell a stranger').toBeUndefined()
})
