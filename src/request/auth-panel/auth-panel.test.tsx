// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { AuthConfig } from '../model/auth/auth-config'
import { defaultAuthFor } from '../model/auth/capability-table'
import type { VariableTextEditorProps } from '../variable-text/variable-text-editor'
import { AuthPanel } from './auth-panel'

vi.mock('../variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange }: VariableTextEditorProps) => (
    <input aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))
Element.prototype.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}

test('each kind of sign-in has its own fields, goes where it was told to, and is forgotten by one press', async () => {
  await i18nReady
  let auth: AuthConfig = defaultAuthFor('none')
  function Panel() {
    const [shown, setShown] = useState(auth)
    auth = shown
    return <AuthPanel value={shown} onChange={setShown} />
  }
  render(<Panel />)
  const choose = async (list: string, option: string) => {
    // While its list goes away, that has the same name.
    fireEvent.click(screen.getByRole('combobox', { name: list }))
    fireEvent.click(await screen.findByText(option, { selector: '[role="option"] *' }))
  }
  const fill = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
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
  for (const [option, value] of [
    ['Send as Basic Auth header', 'basic'],
    ['Send credentials in body', 'body'],
  ] as const) {
    await choose('Client authentication', option)
    await waitFor(() => expect(JSON.stringify(auth)).toContain(`"clientAuthentication":"${value}"`))
  }
  fireEvent.click(screen.getByLabelText('Reset authorization'))
  expect(auth).toEqual(defaultAuthFor('none'))
})
