/*
 * Edits one named schema of a YAML text full of anchors and aliases, and checks which lines
 * change. The helper passes the edit through followAnchors and then updateText, so the expected
 * lines show the effect of both.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import { parseYaml } from '../parse-spec'
import { followAnchors } from './follow-anchors'
import { updateText } from './update-text'

const text = `openapi: 3.1.0
components:
  schemas:
    City: &city {type: string} # of all
    Address: &address
      type: object # where
      properties:
        city: *city
        road: &road {type: string}
    Order:
      properties:
        from: *address # ours
        to: *address
        road: *road
        parts: [*city, *address]
    Place: *address
`

/** The lines that went and those that came when a schema got another value. */
function change(name: string, value: JsonObject): string[] {
  const before = parseYaml(text) as { components: { schemas: Record<string, JsonObject> } }
  const { schemas } = before.components
  // Laid over the old members, so a title alone keeps type and properties. Untouched schemas
  // remain the same objects, which is how followAnchors tells what was edited.
  const edited = { ...schemas, [name]: { ...schemas[name], ...value } }
  const after = { ...before, components: { ...before.components, schemas: edited } }
  const followed = followAnchors(text, before, after)
  const changed = updateText(text, before, followed)
  expect(parseYaml(changed)).toEqual(followed)
  const [old, now] = [text, changed].map((all) => all.split('\n'))
  // Lines are looked up with their indentation and trimmed only for the result; one that occurs
  // anywhere in the other text isn't reported.
  const gone = old!.filter((line) => !now!.includes(line)).map((line) => `-${line.trim()}`)
  return [...gone, ...now!.filter((line) => !old!.includes(line)).map((line) => `+${line.trim()}`)]
}

test('what stands for a named schema by an alias follows its edits, and nothing else does', () => {
  expect(change('City', { type: 'integer' })).toEqual([
    '-City: &city {type: string} # of all',
    '+City: &city {type: integer} # of all',
  ])
  expect(change('Address', { title: 'Home' })).toEqual(['+title: Home'])
  // An anchor within a schema only saves typing.
  const properties = { city: { type: 'string' }, road: { type: 'string', minLength: 3 } }
  // The alias in Order keeps the old value of road, so it can't point to the edited anchor any
  // more and is written out.
  expect(change('Address', { properties })).toEqual([
    '-road: &road {type: string}',
    '-road: *road',
    '+road: &road {type: string, minLength: 3}',
    '+road:',
    '+type: string',
  ])
  // One that stands for another by its alias is a schema of its own.
  const gone = change('Place', { title: 'Place' }).filter((line) => line.startsWith('-'))
  // Address and its other aliases must keep their lines.
  expect(gone).toEqual(['-Place: *address'])
})
