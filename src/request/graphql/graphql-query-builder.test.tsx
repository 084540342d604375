// @vitest-environment jsdom
import { act, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { buildSchema, introspectionFromSchema } from 'graphql'
import { expect, test, vi } from 'vitest'
import type { LazyCodeEditor } from '../../editor'
import { i18nReady } from '../../platform/texts-ready'
import { GraphqlQueryBuilder } from './graphql-query-builder'
import { createQueryBuilder } from './query-builder'

vi.mock('../../editor', () => ({
  LazyCodeEditor: ({ value, ariaLabel }: Parameters<typeof LazyCodeEditor>[0]) => (
    <textarea readOnly aria-label={ariaLabel} value={value} />
  ),
}))
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(28)

const schema = `
  type Query { users(ids: [ID!], active: Boolean): [User!]! }
  type Mutation { drop(id: ID!): User }
  type User { id: ID! name: String }
`
const user = userEvent.setup()
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
const tick = async (name: string) => user.click(await screen.findByRole('checkbox', { name }))

test('a query is put together field by field, and nothing of it goes with a look elsewhere', async () => {
  await i18nReady
  let sent = { query: '', variables: '' }
  const builder = createQueryBuilder(sent, (body) => {
    sent = body
  })
  builder.takeSchema(introspectionFromSchema(buildSchema(schema)).__schema)
  render(<GraphqlQueryBuilder builder={builder} hasSchema loading={false} onRefreshSchema={() => {}} />)
  await tick('users')
  await tick('name')
  for (const [place, id] of ['7', '8', '9'].entries()) {
    await press('Add item: ids')
    await user.type(screen.getByRole('textbox', { name: `item ${place + 1}` }), id)
  }
  await press('Remove item 2')
  await user.selectOptions(screen.getByRole('combobox', { name: 'active' }), 'true')
  expect(JSON.parse(sent.variables)).toEqual({ users_1_ids: ['7', '9'], users_1_active: true })
  const { query } = sent
  expect(query).toMatch(/users\(ids: \$users_1_ids, active: \$users_1_active\) \{\s+name\s+\}/)

  const kind = screen.getByRole('combobox', { name: 'Operation kind' })
  await user.selectOptions(kind, 'mutation')
  await tick('drop')
  expect(sent.query).toContain('mutation')
  await user.selectOptions(kind, 'query')
  expect(sent.query).toBe(query)

  // Another saved request takes its place: what was cleared before belongs to the first.
  const tools = within(screen.getByRole('toolbar'))
  await user.click(tools.getByRole('button', { name: 'Clear structure' }))
  act(() => builder.follow({ query: '{ other }', variables: '' }))
  await user.click(tools.getByRole('button', { name: 'Clear structure' }))
  await user.click(tools.getByRole('button', { name: 'Undo' }))
  expect(sent.query).toBe('{ other }')
  act(() => builder.follow({ query: '{ third }', variables: '' }))
  expect(builder.bringBack()).toBe(false)
})
