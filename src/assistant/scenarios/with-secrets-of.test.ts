import { expect, test } from 'vitest'
import { removed } from '../../openapi/secrets/stand-in'
import type { DataRow } from '../../scenario/model/plan/scenario-plan'
import { withSecretsOf } from './with-secrets-of'

const login = (password: string) => ({
  ref: 'POST /login',
  request: { values: { body: { user: 'ana', password } } },
})

test('a plan that went to the model and back keeps its secrets, also where a step has moved', () => {
  const current = { name: 'A', data: [{ token: 't-1' }], steps: [{ id: 's1', ...login('hunter22') }] }
  const proposed = {
    name: 'B',
    data: [{ token: removed }],
    steps: [{ ref: 'GET /pets' }, login(removed)],
  }
  const { name, data, steps } = withSecretsOf(current, proposed)
  expect([name, data]).toEqual(['B', [{ token: 't-1' }]])
  expect(steps).toMatchObject([{ ref: 'GET /pets' }, { id: 's1', ...login('hunter22') }])
})

const eva = { user: 'eva', password: 'tulip-77', city: 'Kiel' }
const max = { user: 'max', password: 'rose-42', city: 'Bonn' }
const hidden = (row: DataRow) => ({ ...row, password: removed })

test.each<[string, DataRow[], DataRow[]]>([
  ['one that is left', [hidden(max)], [max]],
  ['another order', [hidden(max), hidden(eva)], [max, eva]],
  ['another city', [hidden({ ...max, city: 'Ulm' }), hidden(eva)], [{ ...max, city: 'Ulm' }, eva]],
  ['one more column', [hidden({ ...max, age: '7' })], [{ ...max, age: '7' }]],
  [
    'somebody new',
    [hidden({ ...eva, user: 'tom' })],
    [{ ...eva, user: 'tom', password: '{{password tom}}' }],
  ],
  ['nothing that tells whose it is', [{ password: removed }], [{ password: '{{password 1}}' }]],
])('each row keeps its own password, or its user is asked: %s', (_, proposed, expected) => {
  const steps = [{ id: 's1', ref: 'POST /login' }]
  const rows = withSecretsOf(
    { name: 'A', data: [eva, max], steps },
    { name: 'A', data: proposed, steps },
  ).data
  expect(rows).toEqual(expected)
})
