import { expect, test } from 'vitest'
import { convertSource } from './convert-source'
import { withKnownAddresses } from './stand-in-address'

test('an address that only an environment knows takes the place of its stand-in, and of nothing else', () => {
  const { document } = convertSource('curl', "curl '{{api}}/boats'")
  const known = withKnownAddresses(document, (name) => ({ api: 'https://boats.example' })[name])
  expect(known.servers).toEqual([{ url: '{api}', variables: { api: { default: 'https://boats.example' } } }])
  expect(withKnownAddresses(known, () => 'https://other.example').servers).toEqual(known.servers)
  expect(withKnownAddresses(document, () => undefined)).toEqual(document)
})
