import { expect, test } from 'vitest'
import { removed } from '../../openapi/secrets/stand-in'
import { withSecretsOf } from './with-secrets-of'

test('a plan that went to the model and back keeps its secrets, also where a step has moved', () => {
  const login = (password: string) => ({
    ref: 'POST /login',
    request: { values: { body: { user: 'ana', password } } },
  })
  const current = { name: 'A', data: [{ token: 't-1' }], steps: [{ id: 's1', ...login('hunter22') }] }
  const proposed = {
    ...{ name: 'B', data: [{ token: removed }] },
    steps: [{ ref: 'GET /pets' }, login(removed)],
  }
  const { name, data, steps } = withSecretsOf(current, proposed)
  expect([name, data]).toEqual(['B', [{ token: 't-1' }]])
  expect(steps).toMatchObject([{ ref: 'GET /pets' }, { id: 's1', ...login('hunter22') }])
})
