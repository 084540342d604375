// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { buildSchema, introspectionFromSchema } from 'graphql'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LazyCodeEditor } from '../../editor'
import { i18nReady } from '../../platform/texts-ready'
import type { GraphqlBody } from '../model/graphql/graphql-body'
import { GraphqlQueryBuilder } from './graphql-query-builder'
import { createQueryBuilder } from './query-builder'

// Vitest lifts this call above the imports, so the panes get a plain textarea that can be found by
// its label and hands its whole text to onChange.
vi.mock('../../editor', () => ({
  LazyCodeEditor: ({ value, ariaLabel, onChange }: Parameters<typeof LazyCodeEditor>[0]) => (
    <textarea aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))
// jsdom does no layout and reports 0 for both heights; code that measures elements gets workable
// figures this way.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(28)

const schema = `
  type Query { users(ids: [ID!], active: Boolean): [User!]! }
  type Mutation { drop(id: ID!): User }
  type User { id: ID! name: String }
`
// Vitest waits for a promise returned from the hook, and the tests find controls by their English
// labels.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * The last body that the builder gave to onEdit. A call to follow does not change it, because
 * follow sets the store without telling onEdit.
 */
let sent: GraphqlBody
function open(schema: string) {
  sent = { query: '', variables: '' }
  const builder = createQueryBuilder(sent, (body) => {
    sent = body
  })
  // takeSchema gets what lies under __schema, not the whole introspection result. Nothing is
  // ticked yet, so this sends nothing.
  builder.takeSchema(introspectionFromSchema(buildSchema(schema)).__schema)
  render(<GraphqlQueryBuilder builder={builder} hasSchema loading={false} onRefreshSchema={() => {}} />)
  return builder
}

/**
 * setup also puts a clipboard stub in place of navigator.clipboard, which is what the copy checks
 * read from.
 */
const user = userEvent.setup()
/**
 * A name given as a string has to match the whole label, so 'Copy' does not find 'Copy as inline'.
 */
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
/**
 * This clicks, whatever the state of the box: a second tick of the same name takes the field out.
 */
const tick = async (name: string) => user.click(await screen.findByRole('checkbox', { name }))

test('a query is put together field by field, and nothing of it goes with a look elsewhere', async () => {
  const builder = open(schema)
  await tick('users')
  // The checkbox for name is in view because adding a root field also opens its row.
  await tick('name')
  // entries() counts from 0 and the labels from 1, so the item just added at place 0 is 'item 1'.
  for (const [place, id] of ['7', '8', '9'].entries()) {
    await press('Add item: ids')
    await user.type(screen.getByRole('textbox', { name: `item ${place + 1}` }), id)
  }
  await press('Remove item 2')
  await user.selectOptions(screen.getByRole('combobox', { name: 'active' }), 'true')
  // Taking out the second of 7, 8, 9 leaves 7 and 9 in order. IDs travel as strings, while the
  // chosen 'true' becomes a real boolean.
  expect(JSON.parse(sent.variables)).toEqual({ users_1_ids: ['7', '9'], users_1_active: true })
  const { query } = sent
  expect(query).toMatch(/users\(ids: \$users_1_ids, active: \$users_1_active\) \{\s+name\s+\}/)

  const kind = screen.getByRole('combobox', { name: 'Operation kind' })
  await user.selectOptions(kind, 'mutation')
  await tick('drop')
  expect(sent.query).toContain('mutation')
  // chooseOperation swaps the structure with the parked one, so a second swap has to give the very
  // same text.
  await user.selectOptions(kind, 'query')
  expect(sent.query).toBe(query)

  // Another saved request takes its place: what was cleared before belongs to the first.
  const tools = within(screen.getByRole('toolbar'))
  await user.click(tools.getByRole('button', { name: 'Clear structure' }))
  // The store is changed from outside a React event, so act is needed for the view to be up to
  // date before the next click.
  act(() => builder.follow({ query: '{ other }', variables: '' }))
  await user.click(tools.getByRole('button', { name: 'Clear structure' }))
  await user.click(tools.getByRole('button', { name: 'Undo' }))
  expect(sent.query).toBe('{ other }')
  await user.click(tools.getByRole('button', { name: 'Clear structure' }))
  // The key press starts at the focused element inside the builder and bubbles up to its
  // onKeyDown.
  await user.keyboard('{Control>}z{/Control}')
  expect(sent.query).toBe('{ other }')
  act(() => builder.follow({ query: '{ third }', variables: '' }))
  // follow leaves nothing taken, so there is nothing to give back and bringBack says so.
  expect(builder.bringBack()).toBe(false)
})

const zoo = `
  type Query { find(where: Where): [Animal!]! count: Int old: String @deprecated }
  input Where { name: String not: Where }
  union Animal = Cat | Dog
  type Cat { name: String tail: Int @deprecated }
  type Dog { age: Int }
`
/**
 * A section with a label has the role region; each use of a root field is labelled with its alias,
 * or its name without one.
 */
const use = (name: string) => within(screen.getByRole('region', { name }))
/**
 * Keeps the checks independent of how the document is broken into lines.
 */
const oneLine = (text: string) => text.replace(/\s+/g, ' ')

test('a field that is asked for twice has names, arguments and parts of its own each time', async () => {
  open(zoo)
  expect(screen.queryByRole('checkbox', { name: 'old' })).toBeNull()
  await press('Show deprecated fields')
  // A look at what a field has puts nothing into the query.
  await press('Expand: find')
  expect(screen.getByRole('button', { name: '... on Cat' })).toHaveProperty('disabled', true)
  await press('Collapse: find')
  expect(sent.query).toBe('')
  await tick('old')
  await tick('find')
  await press('Ask for find once more')
  for (const [from, to] of [
    ['find', 'cats'],
    ['find2', 'dogs'],
  ] as const) {
    // The alias is set in one event. The region is named after it, so from here on it is found as
    // 'cats' or 'dogs' and no longer by the old name.
    fireEvent.change(use(from).getByLabelText('Alias for find'), { target: { value: to } })
  }
  await user.click(use('cats').getByRole('button', { name: '... on Cat' }))
  await user.click(use('cats').getByRole('checkbox', { name: 'name' }))
  // Whoever has asked for such a field can still take it out.
  await user.click(use('cats').getByRole('checkbox', { name: 'tail' }))
  await press('Hide deprecated fields')
  await user.click(use('cats').getByRole('checkbox', { name: 'tail' }))
  expect(use('cats').queryByRole('checkbox', { name: 'tail' })).toBeNull()
  // getByRole throws when nothing matches: old is deprecated too, but still ticked, so hiding
  // leaves it in view.
  screen.getByRole('checkbox', { name: 'old' })
  await user.click(use('dogs').getByRole('button', { name: '... on Dog' }))
  await user.click(use('dogs').getByRole('checkbox', { name: 'age' }))
  await user.click(use('dogs').getByRole('button', { name: 'Expand: where' }))
  await user.click(use('dogs').getByRole('button', { name: 'Add condition: not' }))
  // Both inputs are called name; the outer one comes first, the one nested under not second.
  const [name, not] = use('dogs').getAllByRole('textbox', { name: 'name' })
  fireEvent.change(name!, { target: { value: 'Rex' } })
  fireEvent.change(not!, { target: { value: 'Tom' } })

  await press('Copy as inline')
  const copied = oneLine(await navigator.clipboard.readText())
  expect(copied).toMatch(/old cats: find \{ __typename \.\.\. on Cat \{ name \} \}/)
  expect(copied).toMatch(
    /dogs: find\(where: \{ ?name: "Rex", not: \{ ?name: "Tom" ?\} ?\}\) \{ __typename \.\.\. on Dog/,
  )
  // Only the inline copy has the values in its text; the body that is sent keeps them as
  // variables. The variable's name is left open here.
  expect(Object.values(JSON.parse(sent.variables))).toContainEqual({ name: 'Rex', not: { name: 'Tom' } })
  // The document's Copy button comes before the one for the variables, so the last is the latter.
  await user.click(screen.getAllByRole('button', { name: 'Copy' }).at(-1)!)
  expect(await navigator.clipboard.readText()).toBe(sent.variables)
  await press('Remove cats')
  expect(oneLine(sent.query)).not.toContain('cats')
  expect(oneLine(sent.query)).toContain('dogs: find')

  await press('Ask for find once more')
  // There are two uses of find again, and unticking its box removes both at once.
  await tick('find')
  expect(oneLine(sent.query)).not.toContain('find')

  await user.type(screen.getByRole('searchbox'), 'count')
  // The search also leaves out old, although it is still ticked.
  expect(screen.getAllByRole('checkbox')).toEqual([screen.getByRole('checkbox', { name: 'count' })])
})

test('a query that was typed is sent in place of the ticked one, until its user goes back, and comes again', async () => {
  open(zoo)
  await tick('count')
  const ticked = sent.query
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  const typed = 'query One { count } query Two { old }'
  type('GraphQL document', typed)
  type('GraphQL variables', '{"a": 1}')
  await user.selectOptions(screen.getByRole('combobox', { name: 'Operation to run' }), 'Two')
  expect(sent).toEqual({ query: typed, variables: '{"a": 1}', operationName: 'Two' })
  // Both texts are typed, so both heads offer this button; the document's comes first.
  const [first] = screen.getAllByRole('button', { name: 'Back to generated' })
  await user.click(first!)
  // Typed variables stay when the document goes. The choice of 'Two' stays in the store, but is
  // not sent, as the ticked query does not contain that name.
  expect(sent).toEqual({ query: ticked, variables: '{"a": 1}' })
  const [undo] = screen.getAllByRole('button', { name: 'Undo' })
  await user.click(undo!)
  expect(sent).toEqual({ query: typed, variables: '{"a": 1}', operationName: 'Two' })
  await user.click(screen.getAllByRole('button', { name: 'Back to generated' })[1]!)
  // count takes no arguments, so the generated variables are an empty object. The typed document
  // is untouched.
  expect(sent).toEqual({ query: typed, variables: '{}', operationName: 'Two' })
})
