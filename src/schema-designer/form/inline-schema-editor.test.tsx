// @vitest-environment jsdom

import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HeldEdit } from '../../base/held-edits'
import type { JsonObject } from '../../base/record'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { RefusedTexts } from '../../documents/records/refused-texts'
import '../../locales/i18n'
import type { Schema } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { writeJson } from '../../openapi/text/write-value'
import { InlineSchemaEditor, type InlineSchemaEditorProps } from './inline-schema-editor'

// jsdom does not implement scrolling of elements, so a component that scrolls something into view
// would throw here without these empty functions.
Element.prototype.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}
// On a busy machine the typing pauses in the middle of a word.
beforeEach(() => void vi.spyOn(HeldEdit.prototype, 'hold').mockReturnValue())
// Unmounts what a test rendered, or the queries by role in the next test would find the controls
// of two editors.
afterEach(cleanup)

/** Holds the schema as an owner does; the answer gives its present state. */
function show(schema: Schema, props: Partial<InlineSchemaEditorProps> = {}): () => Schema {
  // Lies outside the component and is written on every render of the owner, so the function handed
  // back reads the schema as of the latest render.
  let now = schema
  function Owner() {
    const [value, setValue] = useState(schema)
    now = value
    return <InlineSchemaEditor {...props} value={value} onChange={setValue} />
  }
  render(<Owner />)
  return () => now
}

/**
 * These lookups throw when a name is found twice. Where rows repeat a button or a field, the tests
 * take one by its index from `getAllByRole` instead.
 */
const button = (name: string) => screen.getByRole('button', { name })
const field = (name: string) => screen.getByRole<HTMLInputElement>('textbox', { name })
const openTab = (name: string) => userEvent.click(screen.getByRole('tab', { name }))

test('another type is reported as a whole, as a change, and by name', async () => {
  const calls: unknown[][] = []
  const report = (name: string) => (value: unknown) => calls.push([name, value])
  const schema = { type: 'string', format: 'email', description: 'd' }
  render(
    <InlineSchemaEditor
      schema={schema}
      onTypeChange={report('type')}
      update={report('update')}
      onChange={report('change')}
    />,
  )
  // The list is not opened: with the focus on it, the letter alone picks the type whose name
  // begins with it, here Integer.
  screen.getByRole('combobox', { name: 'Type' }).focus()
  await userEvent.keyboard('i')
  // One choice gives three reports, in this order: the whole schema, the patch, then the type,
  // since the header calls `onTypeChange` after the change has gone out. `format` belongs to the
  // string type and goes with it, while the description stays.
  expect(calls).toEqual([
    ['change', { type: 'integer', description: 'd' }],
    ['update', { type: 'integer', description: 'd', format: undefined }],
    ['type', 'integer'],
  ])
})

// Each row holds the label, the schema before, the page, the typed text and the schema after. A
// refused text leaves the value from before the edit: a minimum of 7 stays 7 although the field
// was emptied and "1" came first. An emptied text example is an empty string, while an emptied
// number example is removed. user-event reads `[[` as one bracket, so `[[1,2]` types the array
// [1,2], and `[[1,2` types broken JSON, which is kept as a string.
test.each<[string, Schema, string, string, Schema]>([
  ['Min length', { type: 'string' }, 'Core', '3.5', { type: 'string', minLength: 3.5 }],
  ['Min length', { type: 'string', minLength: 1 }, 'Core', 'abc', { type: 'string', minLength: 1 }],
  ['Minimum', { type: 'number' }, 'Core', '1,5', { type: 'number' }],
  ['Minimum', { type: 'number', minimum: 7 }, 'Core', '1,5', { type: 'number', minimum: 7 }],
  ['Description', { type: 'null', description: 'd' }, 'Core', '', { type: 'null' }],
  ['Example', { type: 'integer', example: 1 }, 'Advanced', '1.5', { type: 'integer', example: 1 }],
  ['Example', { type: 'number', example: 1 }, 'Advanced', '', { type: 'number' }],
  ['Example', { type: 'string', example: 'a' }, 'Advanced', '', { type: 'string', example: '' }],
  ['Const', {}, 'Advanced', '[[1,2]', { const: [1, 2] }],
  ['Const', {}, 'Advanced', '[[1,2', { const: '[1,2' }],
  ['Value 1', { type: 'integer', enum: [7] }, 'Validation', '', { type: 'integer', enum: [7] }],
  ['Value 1', { type: 'string', enum: ['a'] }, 'Validation', '', { type: 'string', enum: [''] }],
  ['maxItems', { type: 'array' }, 'Core', '9', { type: 'array', maxItems: 9 }],
])('%s of %j, on the page %s, becomes "%s"', async (label, schema, page, text, expected) => {
  const now = show(schema)
  await openTab(page)
  // The first match is taken because a page may show the same label more than once.
  await userEvent.clear(screen.getAllByRole('textbox', { name: label })[0]!)
  if (text) await userEvent.type(screen.getAllByRole('textbox', { name: label })[0]!, text)
  expect(now()).toEqual(expected)
})

test('a number stays as it is typed while it means the same', async () => {
  const now = show({ type: 'number' })
  await userEvent.type(field('Minimum'), '2.50')
  // The schema holds the number 2.5 while the field keeps the closing zero; redrawing the text
  // from the number would take it away under the cursor.
  expect([now(), field('Minimum').value]).toEqual([{ type: 'number', minimum: 2.5 }, '2.50'])
})

test('what a field refuses is there again after a crash, until it is mended, taken back or closed', async () => {
  const schema = { type: 'number', minimum: 1 }
  // The document id and the name are what a kept text is filed under, so a second render with the
  // same two finds it again.
  const designer = () => (
    <RefusedTexts documentId="shop" of="Price">
      <InlineSchemaEditor value={schema} />
    </RefusedTexts>
  )
  const kept = () => documentRecords.all('shop', 'form')
  render(designer())
  // The field shows 1, so this makes "1e", which is not a number and is therefore refused.
  await userEvent.type(field('Minimum'), 'e')
  // The defaults keep the destructuring from throwing when nothing was recorded; the expectations
  // below then fail with a readable difference.
  const [[key = '', record] = []] = kept()
  cleanup()
  // Unmounting counts as closing the form, and that drops the refused text.
  expect(kept().size).toBe(0)

  // A crash leaves no time to unmount. Putting the saved record back after the cleanup gives the
  // state that such an end leaves behind.
  const crash = () => documentRecords.keep(recordKey('shop', 'form', key), record)
  crash()
  render(designer())
  expect([field('Minimum').value, field('Minimum').ariaInvalid]).toEqual(['1e', 'true'])
  await userEvent.type(field('Minimum'), '{Escape}')
  // Escape takes the refused text back: the field shows the stored minimum again, and the record
  // goes with it.
  expect([field('Minimum').value, kept().size]).toEqual(['1', 0])
  cleanup()

  crash()
  // The record was made while the minimum was 1. Once the schema says 2, the old "1e" no longer
  // belongs to the value and must not cover it.
  schema.minimum = 2
  render(designer())
  expect(field('Minimum').value).toBe('2')
})

test('undo takes back what a field refuses, before anything else, and redo brings it back', async () => {
  const around = vi.fn()
  // Listens on the window, outside the editor, so it counts the undo keys that the fields let
  // through.
  const note = ({ key }: KeyboardEvent) => key === 'z' && around()
  window.addEventListener('keydown', note)
  show({ type: 'object', properties: { a: {}, b: {} }, minProperties: 1 })
  // Of each pair the first text is accepted and the second refused: "1e" is no number, and "b" is
  // the name of the other property.
  const fields = { minProperties: ['1', '1e'], Property: ['a', 'b'] }
  for (const [label, [sound, refused]] of Object.entries(fields)) {
    const [input] = screen.getAllByRole<HTMLInputElement>('textbox', { name: label })
    await userEvent.clear(input!)
    await userEvent.type(input!, refused!)
    const seen = []
    // Undo, redo, undo: the field goes from the refused text to the sound one, back, and to the
    // sound one again.
    for (const keys of ['z', 'y', 'z']) {
      await userEvent.keyboard(`{Control>}${keys}{/Control}`)
      seen.push(input!.value)
    }
    expect(seen).toEqual([sound, refused, sound])
    // While a field has a refused text to take back, the key must not reach an undo further out,
    // or one press would undo two things.
    expect(around).not.toHaveBeenCalled()
  }
  await userEvent.keyboard('{Control>}z{/Control}')
  // Both fields are sound again, so this undo has nothing to do in the form and goes on to the
  // window.
  expect(around).toHaveBeenCalledOnce()
  // The window outlives the test, so the listener would go on counting in the ones after it.
  window.removeEventListener('keydown', note)
})

test('Enter leads from one allowed value to the next, and begins one after the last', async () => {
  const now = show({ type: 'string' })
  await openTab('Validation')
  await userEvent.click(button('Add value'))
  // Enter after "dog" and after "cat" begins a new entry each time. The last Enter falls on an
  // entry that is still empty, and nothing is stored for it.
  await userEvent.keyboard('dog{Enter}cat{Enter}{Enter}')
  expect(now()).toEqual({ type: 'string', enum: ['dog', 'cat'] })
  await userEvent.click(field('Value 1'))
  // From the first value Enter moves to the second and puts the cursor behind its text, so "cat"
  // becomes "cats" and no entry is added.
  await userEvent.keyboard('{Enter}s')
  expect(now()).toEqual({ type: 'string', enum: ['dog', 'cats'] })
  // Without the last one, anything is allowed again.
  for (let left = 2; left > 0; left--) {
    await userEvent.click(screen.getAllByRole('button', { name: 'Remove value' })[0]!)
  }
  expect(now()).toEqual({ type: 'string' })
})

test('an allowed value counts once something stands in it', async () => {
  const now = show({ type: 'integer' })
  await openTab('Validation')
  await userEvent.click(button('Add value'))
  // The entry that was just begun is in view but not in the schema, and it is not reported as an
  // error before anything was typed.
  expect([now(), screen.queryByRole('alert')]).toEqual([{ type: 'integer' }, null])
  // Three numbers are finished with Enter. The fourth entry holds "3,", which is no integer, so
  // `enum` stays at [1, 2, -1].
  await userEvent.keyboard('1{Enter}2{Enter}-1{Enter}3,')
  expect(now()).toEqual({ type: 'integer', enum: [1, 2, -1] })
  // Index 3 is the refused fourth entry. Removing it must take its field away and leave the three
  // stored numbers alone.
  await userEvent.click(screen.getAllByRole('button', { name: 'Remove value' })[3]!)
  expect(screen.queryByRole('textbox', { name: 'Value 4' })).toBeNull()
  expect(now()).toEqual({ type: 'integer', enum: [1, 2, -1] })
})

test('an example keeps the order of its members, and an entry that goes takes its text along', async () => {
  const now = show({ type: ['object', 'null'], examples: [{}, {}] })
  await openTab('Advanced')
  await userEvent.clear(field('Example 1'))
  // user-event reads `{{` as one brace. The key "10" comes second on purpose: a plain JavaScript
  // object lists integer-like keys first, so the order survives only if it is kept some other way.
  await userEvent.type(field('Example 1'), '{{"b": 2, "10": 1}')
  expect(writeJson(now(), 0)).toContain('{"b":2,"10":1}')
  await userEvent.clear(field('Example 1'))
  await userEvent.type(field('Example 1'), '{{}')
  // The text is now "{}unfinished", which is refused, so the schema still holds {} for this entry.
  await userEvent.type(field('Example 1'), 'unfinished')
  await userEvent.click(screen.getAllByRole('button', { name: 'Remove example' })[0]!)
  // The second example moves up into the first place. It must show its own "{}" and not inherit
  // the refused text of the entry that left.
  expect([field('Example 1').value, now()]).toEqual(['{}', { type: ['object', 'null'], examples: [{}] }])
})

test('properties get free names, keep their place, and are copied to the end', async () => {
  const now = show({ type: 'object', properties: { email: {}, property3: {} }, required: ['email'] })
  const names = () => Object.keys((now() as { properties: object }).properties)
  await userEvent.click(button('Add property'))
  // There are two properties, but property3 is taken, so the new one gets the next number.
  expect(names()).toEqual(['email', 'property3', 'property4'])
  await userEvent.click(screen.getAllByRole('button', { name: 'Duplicate property' })[0]!)
  const email = screen.getAllByRole('textbox', { name: 'Property' })[0]!
  await userEvent.clear(email)
  // The copy made above stands at the end, so the first field is still `email`. Its new name
  // belongs to another property and is refused; Escape then brings the old name back.
  await userEvent.type(email, 'property3{Enter}')
  expect(screen.getByRole('alert').textContent).toBe('Property name already exists.')
  await userEvent.type(email, '{Escape}')
  await userEvent.clear(email)
  // The spaces around the name are cut off. The list of required names follows the rename, and the
  // copy of `email` did not join that list.
  await userEvent.type(email, ' id {Enter}')
  expect(now()).toMatchObject({ required: ['id'] })
  expect(names()).toEqual(['id', 'property3', 'property4', 'emailCopy'])
  // This shortcut, pressed in the name field, removes the whole property.
  await userEvent.type(email, '{Control>}{Backspace}{/Control}')
  expect(names()).toEqual(['property3', 'property4', 'emailCopy'])
  for (const _ of [1, 2])
    await userEvent.click(screen.getAllByRole('button', { name: 'Duplicate property' })[0]!)
  // `emailCopy` was the third name, so the slice shows what was added last. A second copy of the
  // same property gets a number behind its name.
  expect(names().slice(3)).toEqual(['property3Copy', 'property3Copy2'])
  // `id` was the one required name. With it gone the keyword goes too, rather than stay as an
  // empty list.
  expect(now()).not.toHaveProperty('required')
})

test('what properties are allowed besides', async () => {
  const now = show({ type: 'object' })
  const choice = screen.getByRole('combobox', { name: 'Additional properties' })
  const stored: unknown[] = []
  for (const option of ['Disallow extra properties', 'Validate with schema', 'Allow any property']) {
    await userEvent.selectOptions(choice, option)
    stored.push(now())
  }
  // Allowing any property removes the keyword instead of writing `true`. Validating with a schema
  // starts from one of type string.
  expect(stored).toEqual([
    { type: 'object', additionalProperties: false },
    { type: 'object', additionalProperties: { type: 'string' } },
    { type: 'object' },
  ])
})

// A value cannot be a string and an object at once, so a string type beside an object alternative
// would allow nothing. In the first row `maxLength` says something about strings, so the type
// stays and the alternative becomes a string. In the second only a description stands beside the
// type, so the type gives way.
test.each([
  [
    { type: 'string', maxLength: 2 },
    { type: 'string', maxLength: 2, oneOf: [{ type: 'string' }] },
  ],
  [
    { type: 'string', description: 'd' },
    { description: 'd', oneOf: [{ type: 'object', properties: {} }] },
  ],
])('%j and its first alternative allow something together', async (schema, expected) => {
  const now = show(schema)
  await openTab('Validation')
  await userEvent.click(screen.getByText(/^Composition rules/))
  await openTab('oneOf')
  await userEvent.click(button('Add oneOf item'))
  expect(now()).toEqual(expected)
})

test('alternatives take the place of the type that a new schema begins with', async () => {
  const now = show({ type: 'string' })
  await openTab('Validation')
  await userEvent.click(screen.getByText(/^Composition rules/))
  await openTab('oneOf')
  await userEvent.click(button('Add oneOf item'))
  expect(now()).toEqual({ oneOf: [{ type: 'object', properties: {} }] })
  await userEvent.click(button('Configure oneOf item 1'))
  // The dialog may appear after the click has been handled, so it is waited for. Later queries
  // stay inside it, because the form behind it has a Description field too.
  const panel = within(await screen.findByRole('dialog'))
  expect(panel.getByRole('heading', { name: 'oneOf · 1' })).toBeTruthy()
  await userEvent.type(panel.getByRole('textbox', { name: 'Description' }), 'x')
  expect(now()).toMatchObject({ oneOf: [{ description: 'x' }] })
  await userEvent.click(panel.getByRole('button', { name: 'Close settings' }))
  await userEvent.click(button('Remove oneOf item 1'))
  // The type that gave way to the alternative does not return when that alternative is removed;
  // what is left is an empty schema.
  expect(now()).toEqual({})
})

test('of a list, one part is changed or taken away, and the others stay', async () => {
  const parts = ['a', 'b', 'c'].map((title) => ({ type: 'string', title }))
  const [a, b, c] = parts
  // Both lists begin with the same three parts, so a change that slipped over from one list to the
  // other would show.
  const now = show({ type: 'array', prefixItems: parts, oneOf: parts })
  await userEvent.click(button('Configure Prefix item 2'))
  const panel = within(await screen.findByRole('dialog'))
  await userEvent.type(panel.getByRole('textbox', { name: 'Description' }), 'x')
  await userEvent.click(panel.getByRole('button', { name: 'Close settings' }))
  await userEvent.click(button('Remove Prefix item 1'))
  await openTab('Validation')
  await userEvent.click(button('Remove oneOf item 2'))
  // Of the prefix items b was described and a removed, which leaves the new b and c. Of the
  // alternatives b was removed by its own place, which leaves a and c untouched.
  expect(now()).toEqual({ type: 'array', prefixItems: [{ ...b, description: 'x' }, c], oneOf: [a, c] })
})

test('a form stays with the alternative that it shows when another one comes above it', async () => {
  const [cash, card] = ['Cash', 'Card'].map((title) => ({ type: 'object', title }))
  const onChange = vi.fn()
  // This owner does not feed changes back; the test decides with `rerender` what the editor shows
  // next.
  const editor = (...oneOf: unknown[]) => <InlineSchemaEditor value={{ oneOf }} onChange={onChange} />
  const { rerender } = render(editor(cash))
  await openTab('Validation')
  await userEvent.click(button('Configure oneOf item 1'))
  const panel = within(await screen.findByRole('dialog'))
  // The open dialog belongs to `cash`, which moves from the first place to the second. A form that
  // remembered its place alone would now write into `card`.
  rerender(editor(card, cash))
  await userEvent.type(panel.getByRole('textbox', { name: 'Description' }), 'c')
  expect(onChange.mock.lastCall![0]).toEqual({ oneOf: [card, { ...cash, description: 'c' }] })
})

test('a reference hides the rest, and gives it back', async () => {
  const fullSchema = { components: { schemas: { User: {} } } }
  // The reference points to something that the document does not have. It must still be offered,
  // or the select could not show the present value.
  const now = show({ $ref: '#/definitions/Old', type: 'string' }, { fullSchema })
  const choice = screen.getByRole<HTMLSelectElement>('combobox', { name: '$ref' })
  expect(screen.queryByRole('tab')).toBeNull()
  expect([...choice.options].map(({ text }) => text)).toEqual(['No reference', '#/definitions/Old', 'User'])
  await userEvent.click(button('Use inline schema'))
  // The type stood beside the reference all along and was only hidden, so it is there again once
  // the reference is gone.
  expect(now()).toEqual({ type: 'string' })
  expect(screen.getAllByRole('tab')).toHaveLength(3)
})

// The second value of each row is what must be left beside the reference. An empty `properties`
// goes with the type, while one that holds a property is kept.
test.each<[JsonObject, JsonObject]>([
  [{ type: 'string', description: 'd' }, { description: 'd' }],
  [{ type: 'object', properties: {} }, {}],
  [{ type: 'object', properties: { a: {} } }, { properties: { a: {} } }],
])('a reference takes the place of the type, and a type that of a reference: %j', async (schema, rest) => {
  const now = show(schema, { fullSchema: { components: { schemas: { User: {} } } } })
  await userEvent.click(screen.getByText('Reference (optional)'))
  await userEvent.selectOptions(screen.getByRole('combobox', { name: '$ref' }), 'User')
  expect(now()).toEqual({ ...rest, $ref: '#/components/schemas/User' })
  screen.getByRole('combobox', { name: 'Type' }).focus()
  // The type select takes the first letter as a choice, here Boolean, and choosing a type drops
  // the reference.
  await userEvent.keyboard('b')
  expect(now()).toMatchObject({ type: 'boolean' })
  expect(now()).not.toHaveProperty('$ref')
})

test('a disabled editor reports nothing', async () => {
  const report = vi.fn()
  render(<InlineSchemaEditor schema={{ type: 'object', properties: { a: {} } }} disabled onChange={report} />)
  // Checked before the clicks below, which on disabled buttons do nothing and so show that no
  // other way of reporting is left open.
  for (const each of screen.getAllByRole('textbox')) expect(each).toHaveProperty('disabled', true)
  await userEvent.click(button('Add property'))
  await userEvent.click(button('Remove property'))
  expect(report).not.toHaveBeenCalled()
  cleanup()
  const part = { type: 'integer', enum: [1], minimum: 0 }
  // The same part is shown as the whole schema, as a property and as the items of an array, since
  // each of these is drawn by other sections.
  for (const schema of [part, { type: 'object', properties: { part } }, { type: 'array', items: part }]) {
    render(<InlineSchemaEditor disabled schema={schema} />)
    for (const tab of screen.getAllByRole('tab')) {
      await userEvent.click(tab)
      const fields = document.querySelectorAll<HTMLInputElement>('input, textarea, select, [role="combobox"]')
      // A control counts as locked when it is disabled or read-only. Comparing the remaining ones
      // with an empty list makes a failure show which control was open.
      expect([...fields].filter(({ disabled, readOnly }) => !disabled && !readOnly)).toEqual([])
    }
    cleanup()
  }
})

// The clock is driven by hand, because which changes belong to one burst depends on the time
// between them.
test('the generated schema marks the lines of the latest burst of edits', async () => {
  vi.useFakeTimers()
  try {
    const schema = (minimum: number, title: string) => ({ minimum, title })
    const { rerender, container } = render(<InlineSchemaEditor schema={schema(1, 'a')} />)
    const marked = () =>
      [...container.querySelectorAll('[data-kind="added"]')].map((line) => line.textContent?.trim())
    rerender(<InlineSchemaEditor schema={schema(2, 'a')} />)
    act(() => vi.advanceTimersByTime(1000))
    rerender(<InlineSchemaEditor schema={schema(2, 'b')} />)
    act(() => vi.advanceTimersByTime(1500))
    // The title changed 1000 ms after the minimum, soon enough to belong to the same burst, so
    // both lines are marked against the schema from before the two edits.
    expect(marked()).toEqual(['"minimum": 2,', '"title": "b"'])
    rerender(<InlineSchemaEditor schema={schema(2, 'c')} />)
    act(() => vi.advanceTimersByTime(1500))
    // 1500 ms of quiet had ended the burst. The next edit is compared with the schema as it stood
    // then, and the line of the minimum loses its mark.
    expect(marked()).toEqual(['"title": "c"'])
  } finally {
    // Later tests wait on real timers through user-event and would hang if the fake clock stayed
    // after a failure.
    vi.useRealTimers()
  }
})

test('a document of 3.0 gets what 3.0 allows, and gets rid of the rest', async () => {
  const now = show({ type: 'number', minimum: 3, const: 4 }, { fullSchema: { openapi: '3.0.3' } })
  await userEvent.click(screen.getByRole('switch', { name: 'Exclusive minimum' }))
  await userEvent.click(screen.getByRole('switch', { name: 'May be null' }))
  await openTab('Advanced')
  // A schema of 3.0 knows `example` but not `examples`, so a list of them is not offered.
  expect(screen.queryByRole('button', { name: 'Add example' })).toBeNull()
  // `const` is unknown to 3.0 as well, yet its field is there because the schema holds one.
  // Emptying it is how the keyword is got rid of.
  await userEvent.clear(field('Const'))
  // In 3.0 `exclusiveMinimum` is a boolean beside `minimum`, where later versions put the number
  // itself, and null is allowed by `nullable` instead of by the type.
  expect(now()).toEqual({ type: 'number', minimum: 3, exclusiveMinimum: true, nullable: true })
})

test('what is said of a reference counts in 3.0, and 2.0 is offered what it has', async () => {
  const now = show({ $ref: '#/x' }, { fullSchema: { openapi: '3.0.3' } })
  await userEvent.click(screen.getByRole('switch', { name: 'Read only' }))
  await userEvent.type(field('Description'), 'xy')
  // In 3.0 whatever stands beside a `$ref` is ignored. The reference is therefore wrapped in
  // `allOf`, and the read-only mark and the description stand beside that.
  expect(now()).toEqual({ allOf: [{ $ref: '#/x' }], readOnly: true, description: 'xy' })
  // The form still treats the wrapped schema as a reference, so the pages stay hidden.
  expect(screen.queryByRole('tab')).toBeNull()
  cleanup()
  show({ type: 'object' }, { fullSchema: { swagger: '2.0' } })
  await openTab('Validation')
  // Swagger 2.0 has neither `oneOf` nor `deprecated` for schemas.
  expect(screen.queryByRole('tab', { name: 'oneOf' })).toBeNull()
  await openTab('Advanced')
  expect(screen.queryByRole('switch', { name: 'Deprecated' })).toBeNull()
})

test('a text keeps its lines while it is edited, and all digits of a number are shown', async () => {
  const now = show({ type: 'string', example: 'one\ntwo' })
  await openTab('Advanced')
  // A one-line input would drop the line break as soon as the text is edited; the "!" must be the
  // one difference.
  await userEvent.type(field('Example'), '!')
  expect(now()).toEqual({ type: 'string', example: 'one\ntwo!' })
  cleanup()
  // This number is beyond what a JavaScript number holds exactly, and `JSON.parse` would round it.
  // The project's own parser reads the text, and the document is passed along with the part taken
  // from it.
  const text = '{"openapi": "3.1.0", "x": {"type": "integer", "maximum": 9223372036854775807}}'
  const document = parseSpecCached(text) as JsonObject
  show(document.x as Schema, { fullSchema: document })
  expect(field('Maximum').value).toBe('9223372036854775807')
})

test('each field writes the keyword that it names, and none beside it', async () => {
  const now = show({ type: 'string', minLength: 1 })
  const fill = (texts: Record<string, string>) => {
    for (const [label, value] of Object.entries(texts)) {
      // The header and the pages may share a label, and the last match is the one that gets the
      // text.
      const own = screen.getAllByLabelText(label).at(-1)!
      fireEvent.change(own, { target: { value } })
      // Leaving the field ends the edit, so the text is in the schema before the next field is
      // filled.
      fireEvent.blur(own)
    }
  }
  const toggle = (...labels: string[]) => {
    for (const label of labels) {
      fireEvent.click(screen.getByLabelText(label))
      // The label is given as the message, so that a failure names the switch which did not turn
      // on.
      expect(screen.getByLabelText<HTMLInputElement>(label).checked, label).toBe(true)
    }
  }
  toggle('May be null')
  expect(now()).toMatchObject({ type: ['string', 'null'] })
  // Turned off again, the type must go back from the list to plain "string", as the last
  // expectation shows.
  fireEvent.click(screen.getByLabelText('May be null'))
  toggle('Read only')
  fill({ Pattern: '^a' })
  fireEvent.click(screen.getByLabelText('Format'))
  fireEvent.click(await screen.findByText('email', { selector: '[role="option"] *' }))
  await waitFor(() => expect(now()).toMatchObject({ format: 'email' }))
  await openTab('Advanced')
  fill({ Title: 'Mail', Description: 'Where to write', Example: 'a@b.c', Default: 'd@e.f' })
  fill({ 'External docs URL': 'https://a.test' })
  toggle('Deprecated', 'Hidden from responses')
  // The whole schema is compared, so a field that wrote into a neighbouring keyword fails here
  // even if its own value arrived.
  expect(now()).toEqual({
    type: 'string',
    minLength: 1,
    readOnly: true,
    pattern: '^a',
    format: 'email',
    title: 'Mail',
    description: 'Where to write',
    example: 'a@b.c',
    default: 'd@e.f',
    externalDocs: { url: 'https://a.test' },
    deprecated: true,
    writeOnly: true,
  })
})

/** Opens the settings of a part, and says something of it there. */
async function describePart(name: string, at = 0) {
  // Rows repeat the same button name; `at` counts from 0 among them.
  await userEvent.click(screen.getAllByRole('button', { name })[at]!)
  const panel = within(await screen.findByRole('dialog'))
  // The name of the button doubles as the description, so the expected schemas tell which dialog
  // wrote where.
  fireEvent.change(panel.getByRole('textbox', { name: 'Description' }), { target: { value: name } })
  return panel
}
const closePart = () => userEvent.click(screen.getByRole('button', { name: 'Close settings' }))

test('what is said of the entries of a list stands with those entries', async () => {
  const now = show({ type: 'array', items: { type: 'integer' }, minItems: 1 })
  await describePart('Configure Items schema')
  await closePart()
  // The schema has no `contains` yet. Its settings open on a string schema, and the first
  // description stores both the type and the text.
  await describePart('Configure Contains schema')
  await closePart()
  const unique = screen.getByRole('switch', { name: 'Unique items' })
  await userEvent.click(unique)
  expect(unique).toHaveProperty('checked', true)
  await userEvent.click(button('Add prefix item'))
  await userEvent.click(button('Add prefix item'))
  // Both prefix items have a button of their own name, and only the second may change.
  await describePart('Configure Prefix item 2')
  expect(now()).toEqual({
    type: 'array',
    minItems: 1,
    items: { type: 'integer', description: 'Configure Items schema' },
    contains: { type: 'string', description: 'Configure Contains schema' },
    uniqueItems: true,
    prefixItems: [{ type: 'string' }, { type: 'string', description: 'Configure Prefix item 2' }],
  })
})

test('of several fields the one in view is required, described and given a default', async () => {
  const flag = { type: 'boolean' }
  // The three properties share one object, so a change made in place would show up in `a` and `c`
  // as well.
  const schema = { type: 'object', properties: { a: flag, b: flag, c: flag }, required: ['c'] }
  const rename = vi.fn()
  const now = show({ ...schema, additionalProperties: flag }, { schemaName: 'Pet', onNameChange: rename })
  await userEvent.type(field('Field name'), 's')
  expect(rename).toHaveBeenLastCalledWith('Pets')
  // Index 1 is `b`. Its name is added behind `c`, so the list follows the order of the choices and
  // not that of the properties.
  await userEvent.click(screen.getAllByRole('switch', { name: 'Required' })[1]!)
  const panel = await describePart('Configure property', 1)
  await userEvent.click(panel.getByRole('tab', { name: 'Advanced' }))
  await userEvent.click(panel.getByRole('combobox', { name: 'Default' }))
  await userEvent.click(await screen.findByRole('option', { name: 'False' }))
  // `false` is a value of its own here and must be stored, not taken for an empty field.
  await waitFor(() => expect(now()).toMatchObject({ properties: { b: { default: false } } }))
  await closePart()
  await describePart('Configure additional property schema')
  await closePart()
  const about = (description: string) => ({ ...flag, description })
  const expected = {
    type: 'object',
    properties: { a: flag, b: { ...about('Configure property'), default: false }, c: flag },
    required: ['c', 'b'],
    additionalProperties: about('Configure additional property schema'),
  }
  expect(now()).toEqual(expected)
  // jsdom has no clipboard, and `setup` puts one in place from which the copied text can be read
  // back.
  await userEvent.setup().click(button('Copy'))
  expect(JSON.parse(await navigator.clipboard.readText())).toEqual(expected)
})
