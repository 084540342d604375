// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { EnvironmentDialogHost } from './environment-dialog-host'
import { EnvironmentPanel } from './environment-panel'
import { openEnvironmentDialog } from './open-environment-dialog'

const store = useVariablesStore
/**
 * Gives name and value pairs in the order of the store, so the expectations check the order of the
 * variables too.
 */
const values = () => store.getState().variables.map(({ name, value }) => [name, value])

// The stores are modules shared by all tests here, so each test starts from empty variables. The
// active id gives a chosen environment a document to be chosen for.
beforeEach(() => {
  store.setState({ servers: [], variables: [], activeServerId: '' })
  useDocumentStore.setState({ activeId: 'pets' })
})
// Unmounting can still store text that a field holds; the reset before the next test clears it.
// Real timers come back even if the test with fake ones fails.
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

// One long walk through the life of an environment; each step builds on the state left by the one
// before.
test('an environment is made, used and deleted with its variables', async () => {
  const user = userEvent.setup()
  render(<EnvironmentPanel />)
  await user.click(screen.getByText('New environment'))
  // No click is needed before typing, since a new environment opens with the focus on its name.
  // Enter commits the address at once, without waiting for the pause.
  await user.keyboard('Staging{Tab}ftp://a{Enter}')
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Use this environment' }).disabled).toBe(true)
  await user.clear(screen.getByLabelText('Base URL'))
  await user.keyboard('https://a.example{Enter}')
  await user.click(screen.getByText('Use this environment'))
  // The pressed button is the one of the environment in use, and clicking it again stops the use.
  await user.click(screen.getByRole('button', { pressed: true }))
  expect(store.getState().activeServerId).toBe('')
  await user.click(screen.getByText('Use this environment'))
  // Its address may still change: it is meant all the same.
  await user.clear(screen.getByLabelText('Base URL'))
  await user.keyboard('https://b.example{Enter}')
  // The choice is kept on the environment under the document's id, and it has followed the address
  // from a.example to b.example.
  expect(store.getState().servers[0]!.chosenFor).toEqual({ pets: 'https://b.example' })
  await user.click(screen.getByRole('button', { name: 'Add variable' }))
  // Enter in a value goes on to the name of a new row, so three variables are typed in one go. The
  // last has no Enter and is stored on leaving the field.
  await user.keyboard('tenant{Tab}acme{Enter}apiKey{Tab}s3cret{Enter}tenant{Tab}other')
  await user.tab()
  expect(values()).toEqual([
    ['tenant', 'acme'],
    ['apiKey', 's3cret'],
    ['tenant', 'other'],
  ])
  const value = screen.getByLabelText('Value of apiKey')
  // Nobody has marked this variable as secret: it is masked from the start.
  expect(value.dataset.masked).toBe('true')
  // A key in PEM form has lines.
  fireEvent.change(value, { target: { value: '-----BEGIN\nabc\n' } })
  // Leaving the field commits the text with its line breaks, the last one included.
  fireEvent.blur(value)
  expect(values()[1]).toEqual(['apiKey', '-----BEGIN\nabc\n'])
  const secret = screen.getByLabelText<HTMLInputElement>('Keep apiKey secret')
  // The box is ticked and cannot be changed for this variable.
  expect([secret.checked, secret.disabled]).toEqual([true, true])
  // Both rows named tenant carry the message. Disabling one of them is enough to clear it from
  // both, so a disabled variable does not count as a duplicate.
  expect(screen.getAllByText(/^Duplicate name/)).toHaveLength(2)
  await user.click(screen.getAllByLabelText('Enable tenant')[0]!)
  expect(screen.queryByText(/^Duplicate name/)).toBeNull()
  // The focus goes on to what stays.
  await user.click(screen.getByRole('button', { name: 'Delete apiKey' }))
  // With apiKey gone from the middle, the row after it gets the focus, which is the second tenant.
  expect(document.activeElement).toBe(screen.getAllByLabelText('Name of tenant')[1])
  expect(values().map(([name]) => name)).toEqual(['tenant', 'tenant'])
  await user.click(screen.getAllByRole('button', { name: 'Delete tenant' })[1]!)
  // Two deletions are open to undo here, and the second button belongs to the last row. Undoing it
  // leaves the deletion of apiKey as it was.
  await user.click(screen.getAllByRole('button', { name: 'Undo' })[1]!)
  expect(values().map(([name]) => name)).toEqual(['tenant', 'tenant'])
  await user.click(screen.getByRole('button', { name: 'Undo' }))
  // The variable returns to its old place between the two others, not to the end.
  expect(values().map(([name]) => name)).toEqual(['tenant', 'apiKey', 'tenant'])
  expect(screen.queryByRole('button', { name: 'Undo' })).toBeNull()

  await user.click(screen.getByRole('button', { name: 'Delete environment Staging' }))
  await user.click(screen.getByRole('button', { name: 'Delete' }))
  // Its variables go with the environment, and it is no longer the one in use.
  expect(store.getState()).toMatchObject({ servers: [], variables: [], activeServerId: '' })
  expect(screen.getByRole('heading', { name: 'Shared variables' })).toBeTruthy()
  // No environment is left, so the shared variables are in view and their rail entry has the
  // focus.
  expect(document.activeElement?.getAttribute('aria-current')).toBe('true')
})

test('whoever comes for undefined variables types their values at once, and those left empty are undefined again', async () => {
  const user = userEvent.setup()
  render(
    <MemoryRouter>
      <EnvironmentDialogHost />
    </MemoryRouter>,
  )
  // Opening defines both variables with no value yet, so that there are rows to type in.
  act(() => openEnvironmentDialog({ missing: ['count', 'page'] }))
  // The first of the missing variables gets the focus, once the dialog has opened.
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe('Value of count'))
  await user.keyboard('3')
  await user.keyboard('{Escape}')
  // Closing drops page, which was left empty, and keeps count with its 3.
  await waitFor(() => expect(values()).toEqual([['count', '3']]))
})

test('who has looked at the environments is back where he came from', async () => {
  let path = ''
  function Place() {
    path = useLocation().pathname
    return null
  }
  // The address alone opens the dialog here, and the state of the entry says where to return on
  // closing.
  render(
    <MemoryRouter initialEntries={[{ pathname: '/environment', state: { from: '/test' } }]}>
      <EnvironmentDialogHost />
      <Place />
    </MemoryRouter>,
  )
  await screen.findByRole('dialog')
  await userEvent.keyboard('{Escape}')
  await waitFor(() => expect(path).toBe('/test'))
})

test('of several environments, what is exported, kept, deleted or read is the one in view', async () => {
  const saved: Blob[] = []
  // Keeps each exported blob so that its text can be read. As push returns the new length, the
  // first address is "#1".
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `#${saved.push(file as Blob)}`)
  const names = ['Local', 'Staging', 'Live']
  const servers = names.map((name) => ({ id: name, name, url: `https://${name.toLowerCase()}.test` }))
  const own = { scope: 'environment', enabled: true, name: 'tenant' } as const
  // Each environment has a variable of the same name whose value is the environment's id, so a
  // mix-up between them would show in the value.
  const variables = names.map((serverId) => ({ ...own, id: `v${serverId}`, serverId, value: serverId }))
  store.setState({ servers, variables, activeServerId: 'Live' })
  render(<EnvironmentPanel />)
  // Limited to buttons and what is inside them, because the same text can also stand in a heading.
  const click = (text: string) => fireEvent.click(screen.getByText(text, { selector: 'button, button *' }))
  const shown = () => document.querySelector('.kr-environment-detail h3')!.textContent
  // With nothing else asked for, the panel opens on the environment in use, though it is the last
  // in the list.
  expect(shown()).toBe('Live')
  click('Staging')
  expect(shown()).toBe('Staging')
  click('Export Postman environment')
  // Staging is exported although Live is in use, and the address follows the variables as an entry
  // named baseUrl.
  expect(JSON.parse(await saved[0]!.text())).toMatchObject({
    name: 'Staging',
    values: [{ key: 'tenant', value: 'Staging' }, { key: 'baseUrl' }],
  })
  fireEvent.click(screen.getByLabelText('Keep tenant secret'))
  // Only the variable in view has changed, and it stays enabled.
  expect(store.getState().variables.map(({ secret, enabled }) => [secret, enabled])).toEqual([
    [undefined, true],
    [true, true],
    [undefined, true],
  ])

  const upload = (text: string) =>
    fireEvent.change(document.querySelector('input[type=file]')!, {
      target: { files: [new File([text], 'a')] },
    })
  upload('{}')
  await screen.findByText(/^Invalid environment file/)
  // A failed import leaves the selection alone.
  expect(shown()).toBe('Staging')
  upload(JSON.stringify({ name: 'Old', _postman_variable_scope: 'environment', values: [] }))
  // A successful one brings the new environment into view and takes the earlier error away.
  await waitFor(() => expect(shown()).toBe('Old'))
  expect(screen.queryByText(/^Invalid environment file/)).toBeNull()
  // Its variables are of use without an address.
  click('Use this environment')
  // The import was added at the end of the list.
  expect(store.getState().activeServerId).toBe(store.getState().servers.at(-1)!.id)

  click('Local')
  click('Delete')
  click('Cancel')
  // Three from the start and the imported one: cancelling has removed nothing.
  expect(store.getState().servers).toHaveLength(4)
  click('Delete')
  // The first click opens the question and this one confirms it.
  click('Delete')
  expect(store.getState().servers.map(({ name }) => name)).toEqual(['Staging', 'Live', 'Old'])
  click('Shared variables')
  expect(shown()).toBe('Shared variables')
})

test('a server of the document is read here, and changed where the document is', async () => {
  // A document with two servers, so that picking the second proves that the chosen row is the one
  // shown.
  const value = 'openapi: 3.1.0\nservers: [{url: "https://a.test"}, {url: "https://b.test"}]\npaths: {}\n'
  const file = { name: 'Pets', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...file, id: 'pets', value }], activeId: 'pets' })
  render(<EnvironmentPanel />)
  // The rail entry carries the address as its title. It is awaited because the servers appear only
  // after the document has been read.
  fireEvent.click((await screen.findAllByTitle('https://b.test'))[0]!)
  expect(screen.getByLabelText<HTMLInputElement>('Base URL').value).toBe('https://b.test')
  // Done twice, because closing the dialog must leave it able to open again.
  for (const _ of ['once', 'and again']) {
    fireEvent.click(screen.getByRole('button', { name: 'Servers' }))
    const dialog = await screen.findByRole('dialog')
    fireEvent.keyDown(dialog, { key: 'Escape' })
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  }
})

test('typing is stored when it pauses, or at once when the page goes', () => {
  // Must come before the render, so that the field's timer is a fake one.
  vi.useFakeTimers()
  const variable = { id: 'a', name: 'a', value: '', scope: 'globals' as const, enabled: true }
  store.setState({ variables: [variable] })
  render(<EnvironmentPanel />)
  const field = screen.getByLabelText('Value of a')
  fireEvent.change(field, { target: { value: '1' } })
  // The pause lasts 150 ms: nothing is stored after 149, and one more millisecond stores the text.
  act(() => vi.advanceTimersByTime(149))
  expect(values()).toEqual([['a', '']])
  act(() => vi.advanceTimersByTime(1))
  expect(values()).toEqual([['a', '1']])
  fireEvent.change(field, { target: { value: '12' } })
  // No time passes on the fake clock between the typing and this event, so it is the event that
  // stores the text.
  act(() => void window.dispatchEvent(new Event('pagehide')))
  expect(values()).toEqual([['a', '12']])
  fireEvent.change(field, { target: { value: '123' } })
  // Unmounting the field stores what it still holds as well.
  cleanup()
  expect(values()).toEqual([['a', '123']])
})
