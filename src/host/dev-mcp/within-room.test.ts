/*
 * Checks how values are cut to a given room and that nothing gets lost by it. Cut parts must be
 * reachable through the reference in their place, left-out ones by their name, and paged ones by
 * joining the pages.
 */
import { expect, test } from 'vitest'
import { resolveLocalPointer } from '../../openapi/references/local-reference'
import { sizeOf } from './answer-size'
import { referencesOf } from './references-of'
import { pagedPart } from './within-room'

const schemas = {
  Small: { type: 'string', enum: ['a', 'b'] },
  Long: {
    type: 'object',
    description: 'x'.repeat(5000),
    properties: { small: { $ref: '#/components/schemas/Small' }, 'a/b': { enum: ['y'.repeat(9000)] } },
  },
  Many: { enum: Array.from({ length: 3000 }, (_, index) => `value ${index}`) },
}
const document = { components: { schemas } }
const refTo = (name: string) => ({ $ref: `#/components/schemas/${name}` })

test('one long schema pushes out no short one, and what is cut stands where its reference leads', () => {
  // `Long` is far over the room of 4000, so its two long texts become references, while `Small`
  // stays whole.
  const beside = referencesOf([refTo('Long')], document, 4000)
  // The room is a measure for the contents; the wrapping around them may add a little.
  expect(sizeOf(beside)).toBeLessThan(4100)
  expect(beside.references).toEqual({
    '#/components/schemas/Small': schemas.Small,
    '#/components/schemas/Long': {
      type: 'object',
      description: { $ref: '#/components/schemas/Long/description' },
      properties: {
        small: refTo('Small'),
        'a/b': { enum: [{ $ref: '#/components/schemas/Long/properties/a~1b/enum/0' }] },
      },
    },
  })
  // The slash in the key "a/b" is written as `~1` in a pointer and has to lead back to the full
  // text.
  expect(resolveLocalPointer('#/components/schemas/Long/properties/a~1b/enum/0', document)).toHaveLength(9000)
})

test('what has no room at all is named, and does not stand for itself', () => {
  // In a room of 160 `Many` could only be shown as a reference to itself, which would tell
  // nothing.
  const near = ['Small', 'Many'].map(refTo)
  expect(referencesOf(near, document, 160)).toEqual({
    references: { '#/components/schemas/Small': schemas.Small },
    leftOut: ['#/components/schemas/Many'],
  })
})

test('a part too long for one answer comes in pages, and nothing of it is lost', () => {
  const read = (value: unknown, keys: string[]) => {
    const pages: unknown[] = []
    for (let from: number | undefined = 0; from !== undefined; ) {
      const page: { value: unknown; next?: number } = pagedPart(value, keys, from, 4000)
      expect(sizeOf(page)).toBeLessThan(4100)
      pages.push(page.value)
      from = page.next
    }
    return pages
  }
  expect(read(schemas.Many.enum, ['x']).flat()).toEqual(schemas.Many.enum)
  // The text of 5000 characters comes as 0 to 4000 and 4000 to 5000.
  expect(read(schemas.Long.description, ['x']).join('')).toBe(schemas.Long.description)
})
