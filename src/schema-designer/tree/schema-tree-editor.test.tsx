// @vitest-environment jsdom

import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HeldEdit } from '../../base/held-edits'
import '../../locales/i18n'
import type { Schema } from '../../openapi/document'
import { SchemaTreeField } from '../schema-tree-field'
import { SchemaTreeEditor, type SchemaTreeEditorProps } from './schema-tree-editor'

// On a busy machine the typing pauses in the middle of a word.
beforeEach(() => void vi.spyOn(HeldEdit.prototype, 'hold').mockReturnValue())
// Unmounts what a test rendered, so that the `screen` queries of the next test meet only rows of
// its own.
afterEach(cleanup)

/** Holds the schema as an owner does, and tells every state that it was given. */
function show(schema: Schema, props: Partial<SchemaTreeEditorProps> = {}) {
  // Gathers each schema passed to `onChange`, in order. Tests read its length as the number of
  // edits, and its last entry to compare by identity.
  const seen: Schema[] = []
  function Owner() {
    const [value, setValue] = useState(schema)
    return (
      <SchemaTreeEditor
        value={value}
        showRequired
        showDescription
        {...props}
        onChange={(next) => {
          // The callback stands after the spread props, so an `onChange` among them could not take
          // the place of this recording.
          seen.push(next)
          setValue(next)
        }}
      />
    )
  }
  render(<Owner />)
  return { seen, user: userEvent.setup() }
}

/**
 * Finds a row by its accessible name, which is the name of its field. It throws when no row or
 * more than one has that name, so a schema used with it must not repeat a name among the rows on
 * show.
 */
const row = (name: string) => within(screen.getByRole('listitem', { name }))
const nameField = (name: string) => row(name).getByRole('textbox', { name: 'Field name' })
/**
 * Reads what the inputs show, from top to bottom and across all levels. A draft that is not
 * confirmed is included, and an empty table gives an empty array instead of an error.
 */
const names = () =>
  screen.queryAllByRole<HTMLInputElement>('textbox', { name: 'Field name' }).map(({ value }) => value)

/**
 * Many tests share this object, and some expect an undo to return this very object (`toBe`).
 * Nothing may change it in place.
 */
const pet = {
  type: 'object',
  properties: { a: { type: 'string' }, b: {}, c: {} },
  required: ['a'],
}

test('a new name is taken without its blanks; one that is taken or empty is not', async () => {
  const { seen, user } = show(pet)
  await user.clear(nameField('a'))
  await user.type(nameField('a'), ' x {Enter}')
  // Escape after a confirmed name has no draft to drop, so it must neither bring back `a` nor send
  // another edit.
  nameField('x').focus()
  await user.keyboard('{Escape}')
  expect(names()).toEqual(['x', 'b', 'c'])
  // The rename leaves the field in first place and changes the entry in `required` with it, from
  // `a` to `x`.
  expect(seen).toEqual([{ ...pet, properties: { x: { type: 'string' }, b: {}, c: {} }, required: ['x'] }])
  // `b` is the name of a sibling, and two blanks are empty once trimmed. Both stay in the input
  // with the alert, until Escape puts `x` back.
  for (const refused of ['b', '  ']) {
    await user.clear(nameField('x'))
    await user.type(nameField('x'), `${refused}{Enter}`)
    expect(names()).toEqual([refused, 'b', 'c'])
    expect(screen.getByRole('alert').textContent).toBe('Name is invalid or already used')
    await user.keyboard('{Escape}')
    expect(names()).toEqual(['x', 'b', 'c'])
  }
  // The one edit is the rename to `x`; neither refused name reached the owner.
  expect(seen).toHaveLength(1)
})

test('what is not confirmed is no edit', async () => {
  const { seen, user } = show(pet)
  await user.type(nameField('a'), 'xyz{Escape}')
  await user.tab()
  await user.type(nameField('a'), '{Enter}')
  // Row `a` is first among its siblings, so there is no place above it to move to.
  await user.keyboard('{Control>}{ArrowUp}{/Control}')
  await user.click(row('a').getByRole('button', { name: 'Delete a' }))
  expect(row('a').getByRole('button', { name: 'Confirm delete a' })).toBeTruthy()
  // A scroll takes back the question whether to delete, and the button is the plain one again.
  fireEvent.scroll(window)
  expect(row('a').queryByRole('button', { name: 'Confirm delete a' })).toBeNull()
  // From here to `useRealTimers` the clicks go through `fireEvent`, since `userEvent` waits on
  // timers itself and would hang while they are faked.
  vi.useFakeTimers()
  fireEvent.click(row('a').getByRole('button', { name: 'Delete a' }))
  // The question also lapses after 3000 ms. `act` lets React draw the change that the timer makes
  // before the next query.
  act(() => vi.advanceTimersByTime(3000))
  vi.useRealTimers()
  // A name given as a string must match in full, so `Delete a` is not found while the button still
  // says `Confirm delete a`. This click asks again and deletes nothing.
  fireEvent.click(row('a').getByRole('button', { name: 'Delete a' }))
  expect(names()).toEqual(['a', 'b', 'c'])
  expect(seen.slice(1)).toEqual([])
  // The key is about what is being typed.
  await user.type(nameField('b'), 'xyz')
  // With the draft `bxyz` in the input, Ctrl+Z belongs to the text and must not take back a step
  // of the schema.
  await user.keyboard('{Control>}z{/Control}')
  expect(seen.slice(1)).toEqual([])
})

test('a name that was just typed counts before the next field is begun', async () => {
  const { user } = show(pet)
  // Shift+Enter confirms the draft `ax` and adds a field below in one stroke. Both show in the
  // list only if the second edit starts from the result of the first; from the older tree it would
  // bring back `a`.
  await user.type(nameField('a'), 'x{Shift>}{Enter}{/Shift}')
  expect(names()).toEqual(['ax', 'newField', 'b', 'c'])
})

test('a field is dragged to a place among its siblings, and to no other object', () => {
  const { seen } = show({ properties: { ...pet.properties, d: { properties: { x: {}, y: {} } } } })
  fireEvent.click(screen.getByRole('button', { name: 'Expand d' }))
  const drag = (from: string, to: string) => {
    // jsdom has no `DataTransfer`, so the events carry a stub with the one method that the drag is
    // expected to call.
    const dataTransfer = { setData: () => {} }
    const item = (name: string) => screen.getByRole('listitem', { name })
    fireEvent.dragStart(item(from), { dataTransfer })
    fireEvent.dragOver(item(to), { dataTransfer })
    fireEvent.drop(item(to), { dataTransfer })
  }
  // `y` lies within `d`, while `a` lies at the top level. The drop changes nothing, because a move
  // stays among siblings.
  drag('a', 'y')
  expect(seen).toEqual([])
  // Only its grip moves a row: elsewhere somebody selects a text.
  const grip = row('a').getByRole('img', { name: 'Reorder a' })
  // Looks the row up at each call, so that it reads the attribute as last rendered.
  const isDraggable = () => screen.getByRole('listitem', { name: 'a' }).draggable
  fireEvent.pointerDown(grip)
  expect(isDraggable()).toBe(true)
  fireEvent.pointerUp(grip)
  expect(isDraggable()).toBe(false)
  // `fireEvent` sends a dragstart whether or not the row is draggable, so the grip need not be
  // pressed here. Moving down, `a` lands below its target: a, b, c becomes b, c, a.
  drag('a', 'c')
  expect(names()).toEqual(['b', 'c', 'a', 'd', 'x', 'y'])
  // Moving up, `y` lands above its target, and the order inside `d` becomes y, x while the top
  // level stays as it was.
  drag('y', 'x')
  expect(names()).toEqual(['b', 'c', 'a', 'd', 'y', 'x'])
})

test('who types in a field stays in it when another comes above', async () => {
  const onChange = vi.fn()
  const { rerender } = render(<SchemaTreeEditor value={pet} onChange={onChange} />)
  const user = userEvent.setup()
  // Leaves the draft `bx` in the input without confirming it.
  await user.type(nameField('b'), 'x')
  const properties = { above: {}, ...pet.properties }
  // `b` goes from the second row to the third. Were rows keyed by index, the input with the draft
  // would now belong to `a`.
  rerender(<SchemaTreeEditor value={{ ...pet, properties }} onChange={onChange} />)
  await user.keyboard('y{Enter}')
  // The name is `bxy`, so the input kept both its draft and the focus. `above` is there too, so
  // the rename was made on the newer schema.
  expect(Object.keys(onChange.mock.lastCall![0].properties)).toEqual(['above', 'a', 'bxy', 'c'])
})

test('what was typed in the settings goes back as a whole', async () => {
  const { seen, user } = show(pet, {
    renderAdvanced: ({ update }) => (
      <input title="it" onChange={({ target }) => update({ title: target.value })} />
    ),
  })
  await user.click(row('b').getByRole('button', { name: 'Advanced settings' }))
  await user.type(screen.getByTitle('it'), 'abc')
  // The input calls `update` at each letter, with the titles `a`, `ab` and `abc`: three edits for
  // the owner, though they make one step for undo.
  expect(seen).toHaveLength(3)
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByTitle('it')).toBeNull())
  // The same ones open again.
  await user.click(row('b').getByRole('button', { name: 'Advanced settings' }))
  await screen.findByTitle('it')
  // A fourth edit, made in another row, which must not be joined to the typing before it.
  await user.click(row('c').getByRole('button', { name: /make required/ }))
  // The first undo takes back the required flag of `c`, the second all three titles together. That
  // leads to the same `pet` object that the test began with.
  await user.keyboard('{Control>}zz{/Control}')
  expect(seen.at(-1)).toBe(pet)
})

test('a change by somebody else is a step of its own', async () => {
  const onChange = vi.fn()
  const { rerender } = render(<SchemaTreeEditor value={pet} onChange={onChange} />)
  // The new schema comes from the owner and not through an edit in the table, yet it has to enter
  // the history.
  rerender(<SchemaTreeEditor value={{ ...pet, title: 'theirs' }} onChange={onChange} />)
  await userEvent.click(nameField('a'))
  await userEvent.keyboard('{Control>}z{/Control}')
  // Undo hands the state before the foreign change to the owner, in a single call and as the same
  // object.
  expect(onChange.mock.calls.map(([schema]) => schema)).toEqual([pet])
})

test('edits go back and forth', async () => {
  const { seen, user } = show(pet)
  await user.click(row('b').getByRole('button', { name: /make required/ }))
  await user.click(row('a').getByRole('button', { name: 'Delete a' }))
  await user.click(row('a').getByRole('button', { name: 'Confirm delete a' }))
  expect(names()).toEqual(['b', 'c'])
  // Steps back over the delete alone; the first edit, which made `b` required, still stands.
  await user.keyboard('{Control>}z{/Control}')
  expect(names()).toEqual(['a', 'b', 'c'])
  await user.keyboard('{Control>}z{/Control}')
  expect(seen.at(-1)).toBe(pet)
  // The history is already at its start, so the two further undos do nothing and are not counted.
  // One redo is then enough to reach the first edit again.
  await user.keyboard('{Control>}zz{/Control}{Control>}{Shift>}z{/Shift}{/Control}')
  expect(seen.at(-1)).toEqual({ ...pet, required: ['a', 'b'] })
  // What comes after a new edit is no more.
  await user.click(row('c').getByRole('button', { name: /make required/ }))
  // Kept to compare by identity: a redo after the new edit must not send anything, so the last
  // schema seen stays this very object.
  const edited = seen.at(-1)
  await user.keyboard('{Control>}{Shift>}z{/Shift}{/Control}')
  expect(seen.at(-1)).toBe(edited)
})

test('an edit on an older state of the schema is dropped', async () => {
  const onChange = vi.fn()
  const { rerender } = render(<SchemaTreeEditor value={pet} onChange={onChange} showDescription />)
  const user = userEvent.setup()
  // The description is typed but not yet committed, since the focus is still in the field.
  await user.type(row('a').getByRole('textbox', { name: 'Description' }), 'mine')
  const theirs = { ...pet, properties: { ...pet.properties, a: { description: 'theirs' } } }
  rerender(<SchemaTreeEditor value={theirs} onChange={onChange} showDescription />)
  // Leaving the field would commit the draft `mine`. It was begun on a description that has been
  // replaced since, so it gives way to `theirs`.
  await user.tab()
  expect(onChange).not.toHaveBeenCalled()
  expect(screen.getByDisplayValue('theirs')).toBeTruthy()
  await user.type(row('a').getByRole('textbox', { name: 'Description' }), 'mine')
  // Here the row goes away altogether while it holds a draft. The input is lost with it, and that
  // must not write `a` back into the schema.
  rerender(<SchemaTreeEditor value={{ properties: { b: {} } }} onChange={onChange} showDescription />)
  expect(onChange).not.toHaveBeenCalled()
})

test('settings stay with the alternative that they show when another one comes above it', async () => {
  // Both alternatives are made once and passed on as the same objects, so `cash` has the same
  // identity before and after it moves.
  const [cash, card] = ['Cash', 'Card'].map((title) => ({ type: 'object', title, properties: {} }))
  const onChange = vi.fn()
  const editor = (...oneOf: unknown[]) => (
    <SchemaTreeEditor value={{ oneOf }} defaultExpanded={['$root']} onChange={onChange} />
  )
  const { rerender } = render(editor(cash))
  const user = userEvent.setup()
  await user.click(row('oneOf[0]').getByRole('button', { name: 'Advanced settings' }))
  const settings = within(await screen.findByRole('dialog'))
  // `cash` goes from `oneOf[0]` to `oneOf[1]`. `settings` still points to the dialog found before,
  // so the dialog has to stay mounted for the typing below to work.
  rerender(editor(card, cash))
  await user.type(settings.getByRole('textbox', { name: 'Description' }), 'c')
  // The description lands on the second alternative. Settings tied to the position would have
  // written it to `card`.
  expect(onChange.mock.lastCall![0]).toEqual({ oneOf: [card, { ...cash, description: 'c' }] })
})

test("an owner's faults are told to it and harm nothing", async () => {
  const onError = vi.fn()
  const problems = () => onError.mock.calls.map(([{ scope, message }]) => `${scope}: ${message}`)
  // One object for all renders, so that the change made to it later leaves its identity as it was.
  const schema: { properties: object; title?: string } = { properties: { a: {} } }
  const onChange = () => {
    throw new Error('no')
  }
  // The owner passes a new `onError` function at each render, and still the fault is to be told
  // once.
  const editor = (report = onError) => (
    <SchemaTreeEditor value={schema as Schema} onChange={onChange} onError={(error) => report(error)} />
  )
  const { rerender } = render(editor())
  schema.title = 'changed in place'
  rerender(editor())
  // The object is the same but its content is not. The tree is built anew from it and the owner
  // gets one report.
  expect(problems()).toEqual(['commit: schema prop was mutated in place, rebuilding the tree'])
  await userEvent.click(screen.getAllByRole('button', { name: 'Add field' })[0]!)
  // The error thrown by `onChange` ends in a report. The new field is not kept either, as the
  // names below show.
  expect(problems().at(-1)).toBe('commit: no')
  expect(names()).toEqual(['a'])
})

test('what a reference leads to is shown and never edited', async () => {
  // `User` stands in the document alone, not in the schema being edited, so the reference is
  // resolved against `document`.
  const document = { $defs: { User: { properties: { name: { type: 'string', format: 'email' } } } } }
  const { seen, user } = show({ properties: { author: { $ref: '#/$defs/User' } } }, { document })
  await user.click(screen.getByRole('button', { name: 'Expand author' }))
  expect(row('author').getByTitle(/User/)).toBeTruthy()
  const name = row('name')
  expect(name.getByText('string · email')).toBeTruthy()
  // The rows under the reference show the content of `User`, which other places may share, so
  // their inputs are disabled and they have no buttons to add or delete.
  for (const input of name.getAllByRole('textbox')) expect(input).toHaveProperty('disabled', true)
  expect(name.queryByRole('button', { name: /Delete|Add/ })).toBeNull()
  expect(seen).toEqual([])
  // What is said in the settings is said of this field.
  await user.click(row('author').getByRole('button', { name: 'Advanced settings' }))
  const settings = within(await screen.findByRole('dialog'))
  await user.type(settings.getByRole('textbox', { name: 'Description' }), 'x')
  // The description is written beside `$ref` in `author`, and `User` keeps its content. One letter
  // typed makes one edit.
  expect(seen).toEqual([{ properties: { author: { $ref: '#/$defs/User', description: 'x' } } }])
})

test('the settings of a field say whether it is required, and change that', async () => {
  const { seen, user } = show(pet)
  for (const [name, isRequired] of [
    ['a', true],
    ['b', false],
  ] as const) {
    await user.click(row(name).getByRole('button', { name: 'Advanced settings' }))
    // The dialog is named after its field, so on the second round this waits for the settings of
    // `b` and does not take those of `a`.
    const flag = within(await screen.findByRole('dialog', { name })).getByRole('switch', { name: 'Required' })
    expect(flag).toHaveProperty('checked', isRequired)
    await user.click(flag)
    // The switch shows the new state while the dialog stays open, because the settings are drawn
    // from the current row and not from a copy made at opening.
    expect(flag).toHaveProperty('checked', !isRequired)
  }
  // The first round took `a` off the list and the second put `b` on it.
  expect(seen.at(-1)).toMatchObject({ required: ['b'] })
})

test('a schema that holds itself says where it stops', async () => {
  // `next` refers to the part that holds it, so unfolding it would have no end.
  const part = { properties: { next: { $ref: '#/$defs/Part' } } }
  const { user } = show(
    { properties: { first: part.properties.next } },
    { document: { $defs: { Part: part } } },
  )
  // `first` is the first use of `Part` on its path, so it may be unfolded. `next` inside it would
  // be the second, and there the tree stops with a mark and no button.
  expect(screen.queryByTitle(/^Recursive/)).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Expand first' }))
  expect(row('next').getByTitle(/^Recursive/)).toBeTruthy()
  expect(screen.queryByRole('button', { name: 'Expand next' })).toBeNull()
})

test('a schema of 6,000 fields shows the first rows, and says how many', () => {
  // More fields than the default limit of 5000 rows, so 1000 of them are left out at first.
  const properties = Object.fromEntries(Array.from({ length: 6000 }, (_, at) => [`p${at}`, {}]))
  show({ properties })
  expect(screen.getByText('Fields: 6000')).toBeTruthy()
  expect(screen.getByRole('status').textContent).toMatch(/first 5000 rows/)
  // Of the 5000 rows within the limit, the list draws just those near the view.
  expect(names().length).toBeLessThan(100)
  // The new one is never out of sight.
  fireEvent.click(screen.getAllByRole('button', { name: 'Add field' })[0]!)
  // The new field comes after the 6000 others. The limit rises as far as its row, so nothing is
  // left out any more and the notice goes.
  expect(screen.queryByRole('status')).toBeNull()
})

test('a description keeps its lines, and Enter makes another', async () => {
  const { seen, user } = show({ properties: { a: { description: 'one\ntwo' } } })
  // `user.type` begins at the end of the text, so the exclamation mark follows `two`. Enter adds a
  // line and does not commit; leaving the field does, with one edit.
  await user.type(row('a').getByRole('textbox', { name: 'Description' }), '!{Enter}three')
  await user.tab()
  expect(seen).toEqual([{ properties: { a: { description: 'one\ntwo!\nthree' } } }])
})

test.each([
  ['3.1.0', { type: ['string', 'null'] }, { type: ['boolean', 'null'] }],
  ['3.0.3', { type: 'string', nullable: true }, { type: 'boolean', nullable: true }],
])('in a document of %s a field may be null, whatever its type', async (openapi, nullable, other) => {
  // The version in the document decides how null is written: as a second entry in `type` for
  // 3.1.0, as `nullable` beside it for 3.0.3.
  const { seen, user } = show({ properties: { a: { type: 'string' } } }, { document: { openapi } })
  await user.click(row('a').getByRole('button', { name: 'Type: string' }))
  await user.click(await screen.findByRole('menuitem', { name: 'string | null' }))
  row('a')
    .getByRole('button', { name: /^Type: / })
    .focus()
  // From here on the real `hold` runs. The letter b has to make the type boolean, and that edit
  // must have arrived once Shift+Tab leaves the button.
  vi.mocked(HeldEdit.prototype.hold).mockRestore()
  await user.keyboard('b{Shift>}{Tab}{/Shift}')
  // The second edit changes the type alone and keeps null allowed, in the spelling of its version.
  expect(seen).toEqual([{ properties: { a: nullable } }, { properties: { a: other } }])
})

test.each([
  ['another name', 'price', undefined],
  ['a type in full', 'string', 'string'],
  ['its beginning', 'bo', 'boolean'],
  ['one letter', 's', 'string'],
])('after a name, %s is typed in haste', async (_, word, type) => {
  vi.mocked(HeldEdit.prototype.hold).mockRestore()
  const { seen, user } = show({ properties: { a: { type: 'integer' } } })
  // Enter confirms the unchanged name, and the letters that follow go on without a pause. A whole
  // word such as `string` must give one edit, not one for each letter, and `price` begins no type,
  // so it gives none.
  await user.type(nameField('a'), `{Enter}${word}{Enter}`)
  expect(seen).toEqual(type ? [{ properties: { a: { type } } }] : [])
})

test('a schema that is just true is no table', async () => {
  // A boolean schema has no fields to list, so the editor shows the form instead, and its answer
  // is again a bare boolean.
  const { seen, user } = show(true)
  await user.click(screen.getByRole('button', { name: 'Disallow all values' }))
  expect(seen).toEqual([false])
})

test('the table speaks the language of the application', () => {
  // Rendered through the field component, whose labels are the translated ones: `Reorder: a` with
  // a colon, where the editor's own default reads `Reorder a`.
  act(() => void render(<SchemaTreeField value={pet} onChange={() => {}} />))
  expect(screen.getByRole('img', { name: 'Reorder: a' })).toBeTruthy()
})

test('each branch opens and closes by itself', async () => {
  const branch = (name: string) => ({ type: 'object', properties: { [`in ${name}`]: {} } })
  const { user } = show({ type: 'object', properties: { a: branch('a'), b: branch('b'), c: branch('c') } })
  const toggle = (word: string, name: string) =>
    user.click(screen.getByRole('button', { name: `${word} ${name}` }))
  for (const name of ['a', 'b', 'c']) await toggle('Expand', name)
  expect(names()).toEqual(['a', 'in a', 'b', 'in b', 'c', 'in c'])
  // Closing the middle branch takes away `in b` alone; the branches before and after it stay open.
  await toggle('Collapse', 'b')
  expect(names()).toEqual(['a', 'in a', 'b', 'c', 'in c'])
})

test('the menus of a row change that row, and put new fields below it or into it', async () => {
  const schemas = { Owner: { type: 'object', properties: { id: {} } }, Shop: {} }
  const inner = { type: 'object', properties: { x: { type: 'string' } } }
  const { seen, user } = show(
    { type: 'object', properties: { a: { type: 'string' }, b: { type: 'string' }, c: inner } },
    { document: { openapi: '3.1.0', components: { schemas } } },
  )
  // Opens a menu of the row and clicks the items one after the other. Each is awaited, because an
  // item such as `Schema` first has to open the next menu.
  const choose = async (name: string, button: RegExp, ...items: RegExp[]) => {
    await user.click(row(name).getByRole('button', { name: button }))
    for (const item of items) await user.click(await screen.findByRole('menuitem', { name: item }))
  }
  // The properties after the latest edit; it may be called only once an edit was made.
  const now = () => (seen.at(-1) as { properties: object }).properties
  await choose('b', /^Type/, /^integer/)
  expect(now()).toEqual({ a: { type: 'string' }, b: { type: 'integer' }, c: inner })
  await choose('a', /^Type/, /^Schema/, /^Owner/)
  expect(now()).toMatchObject({ a: { $ref: '#/components/schemas/Owner' }, b: { type: 'integer' } })
  await choose('b', /^Add field/, /^Add field below/)
  // No click comes first: the name of the new field has the focus with its text selected, so
  // typing replaces the proposed name.
  await user.keyboard('below{Enter}')
  expect(Object.keys(now())).toEqual(['a', 'b', 'below', 'c'])
  await choose('c', /^Add field/, /^Add nested/)
  await user.keyboard('nested{Enter}')
  // The new field goes into the object `c` after `x`, and not beside `c`.
  expect(now()).toMatchObject({ c: { properties: { x: { type: 'string' }, nested: {} } } })
  // What a reference leads to is changed where it stands.
  await user.click(row('a').getByRole('button', { name: /^Add field/ }))
  expect(screen.queryByRole('menuitem', { name: /^Add nested/ })).toBeNull()
})
