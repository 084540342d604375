import { expect, test } from 'vitest'
import { contentOf } from './content'
import { constant, Input, list, object, outside, silence, text, unset, type Value } from './values'

test('values have the same content only if nothing tells them apart', () => {
  const [found, body] = [new Map(), new Input()]
  const error = (...of: Value[]) => outside('errors.NotFound()', { args: of })
  const within = (depth: number): Value => (depth > 0 ? object([['of', within(depth - 1)]]) : text('Ann'))
  const values: (() => Value)[] = [
    () => text('404'),
    () => constant(404),
    () => constant(null),
    () => unset,
    silence,
    () => error(text('No such car')),
    () => error(text('No such bus')),
    () => error(list([text('No such car')])),
    () => error({ is: 'input', input: body }),
    () => object([['status', constant(404)]]),
    () => object([['code', constant(404)]]),
  ]
  const contents = values.map((make) => contentOf({ found }, make()))
  expect(new Set(contents).size).toBe(values.length)
  expect(values.map((make) => contentOf({ found }, make()))).toEqual(contents)
  // What came with another request, or lies too deep to be looked at, may be something else.
  for (const make of [() => error({ is: 'input', input: new Input() }), () => within(9)])
    expect(contentOf({ found }, make())).not.toBe(contentOf({ found }, make()))
})
