/*
 * Merges one schema, built from a two-column table, into YAML, JSON, a text without a document and
 * a 2.0 document, and checks the text that comes out or what it parses to. Since the schema stays
 * the same, the cases differ by their text and the name asked for. The text comparisons prove that
 * comments, indentation and order survive, which a parsed document could not show.
 */
import { expect, test } from 'vitest'
import { parseSpec } from '../../openapi/parse-spec'
import { componentSchemaFromLive } from '../core/live/schema-from-live'
import { componentNameIn, patchComponent } from './component-patch'

const table = {
  name: 'users',
  columns: [
    { name: 'id', dataType: 'int', nullable: false, isPrimaryKey: true },
    { name: 'email', dataType: 'varchar(80)', nullable: false, isPrimaryKey: false },
  ],
}
const schema = componentSchemaFromLive(table, ['id', 'email'])

const yaml = `# ours
openapi: 3.1.0
components:
  schemas:
    User:
      properties:
        id: { type: string } # stays
`

test('a component of the document gets what it lacks, and keeps its text', () => {
  const { plan, after } = patchComponent(yaml, 'User', schema)
  // The document types id as a string and the table as an int. The one in the document wins, so id
  // is skipped and email alone is added.
  expect(plan).toMatchObject({ exists: true, addedProperties: ['email'], skippedProperties: ['id'] })
  expect(after).toBe(`${yaml}        email:
          type: string
          maxLength: 80
      required:
        - email
`)
  // Merging the result again finds nothing lacking. An empty plan returns the text as it was, so
  // the second after equals the first.
  expect(patchComponent(after, 'User', schema)).toMatchObject({ plan: { empty: true }, after })
})

test('JSON stays JSON', () => {
  const json = '{\n  "openapi": "3.1.0",\n  "paths": {}\n}\n'
  const { after } = patchComponent(json, 'User', schema)
  expect(JSON.parse(after).components.schemas.User).toEqual(schema)
  // Checking the start of the text, and not the parsed value, shows that the two-space indentation
  // and the order of members stay and that components is put last.
  expect(after.startsWith('{\n  "openapi": "3.1.0",\n  "paths": {},\n  "components": {')).toBe(true)
})

test('a text without a document gives way to a new one', () => {
  const { before, after } = patchComponent('# nothing yet', 'User', schema)
  // A comment alone parses to no record, so before is the new document and not the text that was
  // passed in.
  expect(parseSpec(before).document).toMatchObject({ openapi: '3.1.0', info: { title: 'Untitled API' } })
  expect(parseSpec(after).document).toMatchObject({ components: { schemas: { User: schema } } })
})

test.each([
  ['User', 'User'],
  ['user', 'user2'],
  ['Order', 'Order'],
])('the component for %s is called %s', (wanted, name) => {
  // An exact match is returned as it is, to be merged into. The name user differs from User in
  // case alone and so becomes user2, while Order is free.
  expect(componentNameIn(yaml, wanted)).toBe(name)
})

test('a text that nobody can read is not touched', () => {
  expect(() => patchComponent('a: [', 'User', schema)).toThrow('could not be parsed')
})

test('in a document of 2.0 it stands among the definitions', () => {
  const old = 'swagger: "2.0"\npaths: {}\n'
  const { after } = patchComponent(old, 'User', schema)
  expect(parseSpec(after).document).toEqual({ swagger: '2.0', paths: {}, definitions: { User: schema } })
  expect(componentNameIn(after, 'user')).toBe('user2')
})
