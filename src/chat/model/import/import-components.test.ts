import { expect, test } from 'vitest'
import { missingComponents, withFreeNames } from './import-components'

const documentWith = (schemas: object) => ({ openapi: '3.1.0', components: { schemas } })
const text = { type: 'string' }
const pet = { $ref: '#/components/schemas/Pet' }

test('an imported schema takes no name that another one has, here or there', () => {
  const open = documentWith({ Pet: text, Owner: text })
  const incoming = documentWith({ Pet: { items: pet }, Pet2: { properties: { pet } }, Owner: text })
  const free = withFreeNames(incoming, open)
  const renamed = { $ref: '#/components/schemas/Pet3' }
  expect(free).toEqual(
    documentWith({ Pet3: { items: renamed }, Pet2: { properties: { pet: renamed } }, Owner: text }),
  )
  const { schemas, skipped, ops } = missingComponents(open, free, [])
  expect([schemas, skipped]).toEqual([['Pet3', 'Pet2'], 1])
  expect(ops.map(({ op, path }) => [op, path.at(-1)])).toEqual([
    ['add', 'Pet3'],
    ['add', 'Pet2'],
  ])
})
