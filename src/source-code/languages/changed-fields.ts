import type { Field, Statement } from '../code'

/**
 * `parser = RequestParser()`, and below that `parser.add_argument('name')`: what a class does when it is read makes its
 * fields what they are.
 */
export function changeField(fields: readonly Field[], change: Statement): void {
  const called = change.is === 'do' && change.value.is === 'call' ? change.value.to : undefined
  const owner = called?.is === 'member' && called.of.is === 'name' ? called.of.name : undefined
  const field = fields.find(({ name }) => name === owner)
  if (!owner || !field?.value) return
  const before = field.value.is === 'block' ? field.value.body.slice(0, -1) : []
  const first: Statement[] = before.length > 0 ? before : [{ is: 'let', to: owner, value: field.value }]
  const last: Statement = { is: 'give', value: { is: 'name', name: owner } }
  field.value = { is: 'block', body: [...first, change, last] }
}
