import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildClientSchema, parse, validate } from 'graphql'
import { expect, test } from 'vitest'
import { generateGraphqlOperation } from './generate-operation'
import { argumentPath, fieldPath, fragmentPath, listItemPath } from './query-path'
import {
  addListItem,
  addRootField,
  emptyStructure,
  expand,
  type QueryStructure,
  setValue,
  tickField,
} from './query-structure'
import {
  type GraphqlField,
  type InputValue,
  indexIntrospection,
  isComposite,
  isRequiredInput,
  listItemType,
  namedTypeOf,
  possibleTypesOf,
  rootTypeOf,
} from './schema-index'

const file = join(import.meta.dirname, '../../../../node_modules/@octokit/graphql-schema/schema.json')
const content = JSON.parse(readFileSync(file, 'utf8'))
const schema = indexIntrospection(content)
const typeOf = ({ type }: Pick<InputValue, 'type'>) => schema.types.get(namedTypeOf(type)!)!

/** Enters something for an argument, and for all that must be given in it. */
function fill(structure: QueryStructure, input: Pick<InputValue, 'type'>, path: string): QueryStructure {
  const itemType = listItemType(input.type)
  if (itemType) {
    const withItem = addListItem(structure, path)
    return fill(withItem, { type: itemType }, listItemPath(path, withItem.lists.get(path)!.at(-1)!))
  }
  const { kind, name, inputFields, enumValues } = typeOf(input)
  if (kind !== 'INPUT_OBJECT')
    return setValue(structure, path, name === 'Boolean' ? 'false' : (enumValues?.[0]?.name ?? '1'))
  const required = inputFields!.filter(isRequiredInput)
  return (required.length > 0 ? required : inputFields!.slice(0, 1)).reduce(
    (next, field) => fill(next, field, fieldPath(path, field.name)),
    expand(structure, path, true),
  )
}

/** Ticks one thing below a field, so that it can be asked for. */
function choose(structure: QueryStructure, field: GraphqlField, path: string): QueryStructure {
  const filled = (field.args ?? [])
    .filter(isRequiredInput)
    .reduce((next, input) => fill(next, input, argumentPath(path, input.name)), structure)
  const type = typeOf(field)
  if (!isComposite(type)) return filled
  const [possible] = type.fields ? [] : possibleTypesOf(schema, type)
  const own = possible ? fragmentPath(path, possible.name) : path
  const parts = (possible ?? type).fields!
  const part = parts.find((each) => !isComposite(typeOf(each))) ?? parts[0]!
  const partPath = fieldPath(own, part.name)
  const opened = possible ? expand(filled, own, true) : filled
  return choose(tickField(opened, partPath, true), part, partPath)
}

test.each(['query', 'mutation'] as const)('a large API accepts a %s for each of its fields', (operation) => {
  const known = buildClientSchema(content.data ?? content)
  const fields = rootTypeOf(schema, operation)!.fields!
  expect(fields.length).toBeGreaterThan(20)
  const refused = fields.flatMap((field) => {
    const structure = choose(addRootField(emptyStructure, field), field, `${field.name}#1`)
    return [false, true].flatMap((inline) => {
      const input = { schema, operation, operationName: 'Try', structure, inline }
      const { document, errors } = generateGraphqlOperation(input)
      const problems = document ? validate(known, parse(document)) : []
      return [...errors, ...problems].map(({ message }) => `${field.name}: ${message}`)
    })
  })
  expect(refused).toEqual([])
})
