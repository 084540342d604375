import { expect, test } from 'vitest'
import { fromSource } from './pasted-request'

test.each([
  ['Basic', 'ann:pass:word', { type: 'basic', username: 'ann', password: 'pass:word' }],
  ['basic', 'ann:', { type: 'basic', username: 'ann', password: '' }],
  // It would go out as something else.
  ['Basic', 'a-key-alone', { type: 'none' }],
])('who signs in with %s %s does so here, too', (kind, proof, auth) => {
  const headers = [{ name: 'Authorization', value: `${kind} ${btoa(proof)}` }]
  const { more } = fromSource({ method: 'get', url: 'http://a.test', headers, query: [] } as never)
  expect(more).toMatchObject({ requestMethod: 'GET', auth, headers: auth.type === 'none' ? headers : [] })
})
