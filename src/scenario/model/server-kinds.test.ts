/*
 * Checks what counts as a production server, and which server a chat message means. The first test
 * feeds names and addresses to isProduction, the second sends whole sentences through
 * parseScenarioInstruction with two servers to choose from.
 */
import { expect, test } from 'vitest'
import { parseScenarioInstruction } from './chat-instruction'
import { isProduction } from './server-kinds'

const production = ['https://api-prod.shop.test', 'https://gateway.test/prod', 'https://prod2.shop.test/v1']
const others = [
  ...['https://products.shop.test', 'https://api-non-prod.shop.test', 'https://pre-prod.shop.test'],
  ...['https://gateway.test/live', 'https://api-staging.shop.test'],
]

test('production is known by its name, or by its address', () => {
  // "Server 1" tells no kind, so the address alone decides: "prod2" counts, since a digit may
  // follow the word, while "products" does not.
  const isMarked = (url: string) => isProduction({ name: 'Server 1', url })
  expect([...production, ...others].filter(isMarked)).toEqual(production)
  const names = ['EU-Prod', 'Produktionsserver', 'Live (real data)', 'Non-production', 'Main']
  expect(names.filter((name) => isProduction({ name, url: 'https://shop.test' }))).toEqual(names.slice(0, 3))
})

test.each([
  ['Run it on staging', 'https://api-staging.shop.test'],
  ['Run it on staging without the delete', 'https://api-staging.shop.test'],
  ['Run it on production', 'https://api-prod.shop.test'],
  ['Run it everywhere but on production', null],
  ['Run it as on production', null],
  ['Run it against http://127.0.0.1:3000/v1.', null],
  ['Führ ihn auf Port 3000 aus', null],
  ['Run it on https://api-staging.shop.test/', 'https://api-staging.shop.test'],
  ['Führ ihn nie auf Produktion aus', null],
])('"%s" means %s', (words, server) => {
  const servers = ['https://api-prod.shop.test', 'https://api-staging.shop.test']
  // These names tell no kind either, so "staging" has to be found in the address.
  const named = servers.map((url, place) => ({ name: `Server ${place + 1}`, url }))
  expect(parseScenarioInstruction(words, named).server).toBe(server)
})
