// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { AuthConfig } from '../model/auth/auth-config'
import { defaultAuthFor } from '../model/auth/capability-table'
import type { VariableTextEditorProps } from '../variable-text/variable-text-editor'
import { AuthPanel } from './auth-panel'

// A plain input stands in for the editor, so that a change event can set its text and its label
// and readOnly state can be queried like those of any other field.
vi.mock('../variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, readOnly, onChange }: VariableTextEditorProps) => (
    <input
      aria-label={ariaLabel}
      value={value}
      readOnly={readOnly}
      onChange={({ target }) => onChange?.(target.value)}
    />
  ),
}))
// jsdom does not implement scrolling of elements, so code that calls these methods would throw
// without the empty versions.
Element.prototype.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}

// The tests find controls by their English labels, so the texts have to be there before the first
// render.
beforeEach(() => i18nReady)
afterEach(cleanup)

const extra = { name: 'a', value: 'b', stage: 'token', in: 'body' } as const
/**
 * The value that Panel rendered last. It is assigned during render, so the assertions read what
 * the panel's onChange has produced.
 */
let auth: AuthConfig
/**
 * Plays the owner of the value: without state that feeds each change back in, the controlled
 * fields would never move on.
 */
function Panel({ first }: { first: AuthConfig }) {
  const [shown, setShown] = useState(first)
  auth = shown
  return <AuthPanel value={shown} onChange={setShown} />
}
/**
 * Opens the named combobox and picks an option by its visible text.
 */
const choose = async (list: string, option: string) => {
  // While its list goes away, that has the same name.
  fireEvent.click(screen.getByRole('combobox', { name: list }))
  // Waits for the list to appear, and the selector accepts only text inside an option, not the
  // same words elsewhere on the page.
  fireEvent.click(await screen.findByText(option, { selector: '[role="option"] *' }))
}
const fill = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })

test('each kind of sign-in has its own fields, goes where it was told to, and is forgotten by one press', async () => {
  render(<Panel first={defaultAuthFor('none')} />)
  await choose('Authorization type', 'Basic auth')
  await waitFor(() => expect(auth.type).toBe('basic'))
  fill('Username', 'ann')
  fill('Password', 'hunter2')
  expect(auth).toMatchObject({ type: 'basic', username: 'ann', password: 'hunter2' })
  await choose('Authorization type', 'API key')
  await waitFor(() => expect(auth.type).toBe('apikey'))
  await choose('Where to add authorization data', 'Query Parameters')
  fill('Key', 'token')
  fill('Value', 'abc')
  await waitFor(() => expect(auth).toMatchObject({ type: 'apikey', key: 'token', value: 'abc', in: 'query' }))
  await choose('Authorization type', 'OAuth 2.0')
  await waitFor(() => expect(auth.type).toBe('oauth2'))
  // Each choice is looked for in the serialized config, so the check does not depend on where in
  // auth the setting is kept.
  for (const [option, value] of [
    ['Send as Basic Auth header', 'basic'],
    ['Send credentials in body', 'body'],
  ] as const) {
    await choose('Client authentication', option)
    await waitFor(() => expect(JSON.stringify(auth)).toContain(`"clientAuthentication":"${value}"`))
  }
  fireEvent.click(screen.getByLabelText('Reset authorization'))
  // The reset must leave exactly the default: toEqual would fail on a username or key that
  // remained from the earlier steps.
  expect(auth).toEqual(defaultAuthFor('none'))
})

test('of a token each field, each parameter and each key beside it is written to its own place', async () => {
  const key = (name: string) => ({ type: 'apikey' as const, key: name })
  // The ids first and second differ from the sent names on purpose: fields are labelled by key,
  // but values must be written back under the id.
  const keys = { first: key('X-Tenant'), second: key('X-Region') }
  render(<Panel first={{ type: 'oauth2', keys }} />)
  fill('Access token', 'abc')
  fill('Header prefix', 'Token')
  fill('X-Region', 'eu')
  fill('X-Tenant', 'acme')
  // One click has to end in autoRefresh: false below, so the switch counts as on while nothing is
  // stored.
  fireEvent.click(screen.getByLabelText('Auto-refresh token'))
  await choose('Grant type', 'Authorization Code')
  await waitFor(() => expect(auth.oauth2?.grantType).toBe('authorization_code'))
  fireEvent.click(screen.getByLabelText('Authorize in browser'))
  fill('Client ID', 'me')
  // Rows are numbered from 1, and each new one must be added at the end for its labels to match n.
  for (const n of [1, 2, 3]) {
    fireEvent.click(screen.getByText('Add parameter'))
    fill(`Parameter ${n} name`, `p${n}`)
    fill(`Parameter ${n} value`, `v${n}`)
  }
  fill('Parameter 3 stage', 'refresh')
  fill('Parameter 3 location', 'header')
  // Removes the middle row of three, so p1 and p3 must remain with their own values. The stage and
  // location set on row 3 must stay with p3, while p1 keeps 'token' and 'body'.
  fireEvent.click(screen.getByLabelText('Remove parameter 2'))
  expect(auth).toMatchObject({
    parameters: { accessToken: 'abc', headerPrefix: 'Token' },
    keys: { first: { key: 'X-Tenant', value: 'acme' }, second: { key: 'X-Region', value: 'eu' } },
    oauth2: {
      autoRefresh: false,
      useBrowser: true,
      clientId: 'me',
      extraParameters: [
        { name: 'p1', value: 'v1', stage: 'token', in: 'body' },
        { name: 'p3', value: 'v3', stage: 'refresh', in: 'header' },
      ],
    },
  })
  const token = screen.getByLabelText<HTMLInputElement>('Access token')
  // Several secrets are on the page; the first button in document order belongs to the access
  // token.
  const [show] = screen.getAllByLabelText('Show secret')
  fireEvent.click(show!)
  expect(token.type).toBe('text')
  fireEvent.click(screen.getByLabelText('Hide secret'))
  expect(token.type).toBe('password')
})

test('a password that was shown is hidden again under another kind, and an unknown choice stays what it is', async () => {
  render(<Panel first={{ type: 'digest', parameters: { algorithm: 'SHA-7' } }} />)
  // SHA-7 is not a known algorithm, yet it must be shown rather than replaced by the first option.
  expect(screen.getByRole('combobox', { name: 'Algorithm' }).textContent).toContain('SHA-7')
  const password = () => screen.getByLabelText<HTMLInputElement>('Password').type
  fireEvent.click(screen.getByLabelText('Show secret'))
  expect(password()).toBe('text')
  // Both kinds have a Password field, so the input could be reused with its text still visible;
  // the key in CapabilityFields makes it a new one.
  await choose('Authorization type', 'Basic auth')
  await waitFor(() => expect(auth.type).toBe('basic'))
  expect(password()).toBe('password')
})

test.each<AuthConfig>([
  { type: 'basic' },
  { type: 'digest' },
  { type: 'apikey', keys: { first: { type: 'apikey', key: 'X-Tenant' } } },
  { type: 'oauth2', oauth2: { grantType: 'authorization_code', extraParameters: [extra] } },
])('while its request runs, nothing of $type can be changed', (value) => {
  render(<AuthPanel readOnly value={value} onChange={() => {}} />)
  const controls = [...document.querySelectorAll<HTMLInputElement>('input, select, textarea, button')]
  // Guards the next check, which would also pass if hardly any controls were rendered.
  expect(controls.length).toBeGreaterThan(3)
  const open = controls.filter(({ disabled, readOnly }) => !disabled && !readOnly)
  // Compares labels rather than a count, so a failure names the controls that are still open.
  expect(open.map(({ ariaLabel, textContent }) => ariaLabel ?? textContent)).toEqual([])
})
