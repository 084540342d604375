// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18n } from '../../locales/i18n'
import { keepFormsWith } from '../../platform/form-keeper'
import { useLayoutSettingsStore } from '../../platform/layout-settings'
import { defaultSettings } from '../../platform/settings/app-settings'
import { useAppSettingsStore } from '../../platform/settings/settings-store'
import { ShortcutProvider } from '../../platform/shortcuts/shortcut-provider'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { WorkspaceSettings } from './workspace-settings'

// jsdom does no layout and lacks these two methods; empty stubs keep components that scroll a list
// or an option into view from throwing.
Element.prototype.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}
/**
 * Writes what it is given into the store, so that the form, or a form mounted later, sees the
 * settings as saved, while the tests can count and compare the calls.
 */
const save = vi.fn(async (settings) => useAppSettingsStore.setState({ settings }))

// The settings store outlives a test, so it gets its defaults and the mocked save again each time.
// mockClear forgets earlier calls but keeps the implementation that writes to the store.
beforeEach(() => {
  vi.useFakeTimers()
  window.matchMedia = (() => ({ matches: false })) as unknown as typeof matchMedia
  useAppSettingsStore.setState({ settings: defaultSettings, save })
  save.mockClear()
})
// Unmounting comes first, while the clock that holds the form's pending timers is still in place.
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

/**
 * Number inputs have the role spinbutton, so this finds only those, by their accessible name.
 */
const field = (name: string) => screen.getByRole<HTMLInputElement>('spinbutton', { name })
/**
 * Replaces the whole value in a single change event; it doesn't type key by key.
 */
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } })
/**
 * The async variant lets promises settle between timers, and act flushes the React updates they
 * cause, so assertions right after it see the finished state.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const status = () => document.querySelector('.kr-settings-status')!.textContent

test('changes in quick succession are saved once, 450 ms after the last', async () => {
  render(<WorkspaceSettings />)
  // Each value comes 200 ms after the one before, within the 450 ms, and so starts the wait anew.
  for (const value of ['1', '10', '100']) {
    type('Request timeout', value)
    await pass(200)
  }
  expect(status()).toBe('Saving changes')
  // The last change is already 200 ms old here: 200 + 249 = 449 ms, one short of the save.
  await pass(249)
  expect(save).not.toHaveBeenCalled()
  await pass(1)
  // One call with the last value; 1 and 10 were never saved on their own.
  expect(save.mock.calls).toEqual([[{ ...defaultSettings, requestTimeoutMs: 100 }]])
  expect(status()).toBe('Changes saved')
})

test('a language shows at once, and is kept like all else', async () => {
  // findBy polls with timers, which would stand still under the fake clock.
  vi.useRealTimers()
  render(<WorkspaceSettings />)
  fireEvent.click(screen.getByRole('combobox', { name: 'Language' }))
  fireEvent.click(await screen.findByRole('option', { name: /Deutsch/ }))
  await screen.findAllByText('Sprache')
  // Unmounting saves what is still pending, so nobody has to wait out the 450 ms.
  cleanup()
  expect(save.mock.calls).toEqual([[{ ...defaultSettings, language: 'de-DE' }]])
  // i18n is shared by the tests here, and they look for fields by their English labels.
  await i18n.changeLanguage('en')
})

test('closing the dialog saves at once', async () => {
  const { unmount } = render(<WorkspaceSettings />)
  type('Max redirects', '3')
  await pass(100)
  unmount()
  expect(save.mock.calls).toEqual([[{ ...defaultSettings, maxRedirects: 3 }]])
  // Goes well past the 450 ms, to show that the timer of the saved change doesn't save it again.
  await pass(1000)
  expect(save).toHaveBeenCalledTimes(1)
})

test('a failed save says so, unless a newer change is on its way', async () => {
  render(<WorkspaceSettings />)
  save.mockRejectedValueOnce(new Error('disk full'))
  type('Max redirects', '3')
  await pass(450)
  expect(status()).toBe('Could not save changes')

  // This save fails only 100 ms after it began. The 4 is typed at 0 and its save runs from 450 to
  // 550; the 5 is typed at 450 and is due at 900. The failure at 550 thus falls into the wait of
  // the newer change, and the status must not speak of it.
  save.mockImplementationOnce(() => new Promise((_, reject) => setTimeout(reject, 100)))
  type('Max redirects', '4')
  await pass(450)
  type('Max redirects', '5')
  await pass(100)
  expect(status()).toBe('Saving changes')
  // Reaches 900, where the 5 is saved by the default mock, which writes it to the store.
  await pass(350)
  expect(useAppSettingsStore.getState().settings.maxRedirects).toBe(5)
})

test('while the proxy address is wrong the proxy waits alone', async () => {
  // A valid address is stored first, so that a wrong one has something to be held back from.
  const proxy = { ...defaultSettings.proxy, mode: 'custom' as const, url: 'http://proxy:8080' }
  useAppSettingsStore.setState({ settings: { ...defaultSettings, proxy } })
  render(<WorkspaceSettings />)
  const url = screen.getByRole('textbox', { name: 'Proxy URL' })
  // An address with a path is refused.
  fireEvent.change(url, { target: { value: 'http://proxy/path' } })
  type('Max redirects', '3')
  await pass(2000)
  // The redirects go out with the stored proxy, whole and unchanged: one wrong field holds back
  // its own group and no other.
  expect(save.mock.calls).toEqual([[{ ...defaultSettings, maxRedirects: 3, proxy }]])
  expect(status()).toBe('Changes saved')
  expect(screen.getByRole('alert').textContent).toMatch(/^Enter a valid HTTP/)

  // Once corrected, the proxy follows in a save of its own, on top of the redirects already
  // stored.
  fireEvent.change(url, { target: { value: 'http://other:8080' } })
  await pass(450)
  expect(save.mock.calls.slice(1)).toEqual([
    [{ ...defaultSettings, maxRedirects: 3, proxy: { ...proxy, url: 'http://other:8080' } }],
  ])
})

test('a proxy address that is not right yet is there again the next time, beside what was saved since', async () => {
  const kept = new Map<string, unknown>()
  // A map in memory takes the place of the form keeper; it outlives the unmounting below, as the
  // draft has to.
  keepFormsWith({ read: async (name) => kept.get(name), keep: (name, value) => void kept.set(name, value) })
  const proxy = { ...defaultSettings.proxy, mode: 'custom' as const, url: 'http://proxy:8080' }
  useAppSettingsStore.setState({ settings: { ...defaultSettings, proxy } })
  const { unmount } = render(<WorkspaceSettings />)
  const url = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Proxy URL' })
  fireEvent.change(url(), { target: { value: 'http://' } })
  await pass(1000)
  unmount()
  expect(save).not.toHaveBeenCalled()

  // The timeout changes while the form is closed. The kept draft may bring back the proxy only,
  // not the older timeout beside it.
  const settings = { ...defaultSettings, proxy, requestTimeoutMs: 7 }
  useAppSettingsStore.setState({ settings })
  render(<WorkspaceSettings />)
  // Reading the kept draft is asynchronous; this lets it arrive before the field is looked at.
  await pass(0)
  expect(url().value).toBe('http://')
  fireEvent.change(url(), { target: { value: 'http://proxy:80' } })
  await pass(450)
  expect(save.mock.calls).toEqual([[{ ...settings, proxy: { ...proxy, url: 'http://proxy:80' } }]])
  // There is one entry, now undefined: a draft that has been saved is overwritten with undefined,
  // and its name stays in the map.
  expect([...kept.values()]).toEqual([undefined])
})

test('numbers out of range never reach the settings', async () => {
  render(<WorkspaceSettings />)
  // Too large, not whole, and empty: each is refused. Leaving the field then puts back the last
  // good value, 30000.
  for (const value of ['700000', '1.5', '']) type('Request timeout', value)
  fireEvent.blur(field('Request timeout'))
  expect(field('Request timeout').value).toBe('30000')
  await pass(1000)
  expect(save).not.toHaveBeenCalled()
})

test('a shortcut takes the keys that the user presses, but no bare character', async () => {
  const open = vi.fn(() => true)
  // Registers a handler beside the settings, so the test can tell whether keys were recorded or
  // ran their command.
  const Screen = () => {
    useShortcut('file.open', open)
    return null
  }
  render(
    <ShortcutProvider>
      <Screen />
      <WorkspaceSettings />
    </ShortcutProvider>,
  )
  const binding = screen.getByRole('button', { name: 'Open file' })
  const press = (init: KeyboardEventInit) => fireEvent.keyDown(document.body, init)
  fireEvent.click(binding)
  // These are the keys file.open has already. While a binding is being recorded they must not run
  // it.
  press({ key: 'o', ctrlKey: true, repeat: false, shiftKey: false, altKey: false, code: '', metaKey: false })
  expect(open).not.toHaveBeenCalled()

  fireEvent.click(binding)
  // A repeated Enter, as from a key held down since it pressed the button, is ignored. Tab ends
  // the recording and leaves the binding as it was.
  press({ key: 'Enter', repeat: true })
  expect(binding.textContent).toBe('Press keys…')
  press({ key: 'Tab' })
  expect(binding.textContent).toBe('Ctrl+O')

  fireEvent.click(binding)
  // A modifier alone, bare characters and the space are passed over, and so are the combinations
  // after them; the recording goes on until Ctrl+K.
  for (const key of ['Shift', 'k', 'K', ' ']) press({ key })
  press({ key: '=', ctrlKey: true })
  // Fields and buttons need these.
  press({ key: 'Enter' })
  press({ key: 'v', ctrlKey: true })
  expect(binding.textContent).toBe('Press keys…')
  press({ key: 'k', ctrlKey: true })
  expect(binding.textContent).toBe('Ctrl+K')
  await pass(450)
  // The handler has run once in the whole test, so none of the presses during recording reached
  // it.
  press({ key: 'k', ctrlKey: true })
  expect(open).toHaveBeenCalledTimes(1)

  const other = screen.getByRole('button', { name: 'New request' })
  fireEvent.click(other)
  press({ key: 'j', ctrlKey: true })
  expect([other, binding].map(({ textContent }) => textContent)).toEqual(['Ctrl+J', 'Ctrl+K'])
  // The button after a binding gives back the default of that one shortcut: Ctrl+J becomes Ctrl+N,
  // and Ctrl+K stays.
  fireEvent.click(other.nextElementSibling!)
  expect([other, binding].map(({ textContent }) => textContent)).toEqual(['Ctrl+N', 'Ctrl+K'])

  fireEvent.click(binding)
  press({ key: 'Backspace' })
  expect(binding.textContent).toBe('Not set')
  fireEvent.click(binding)
  // Keys already in use are accepted, and the conflict is named in front of the binding.
  press({ key: 'n', ctrlKey: true })
  expect(binding.previousSibling!.textContent).toBe('Conflicts with: New request')
  fireEvent.click(screen.getByRole('button', { name: 'Reset all' }))
  expect(binding.textContent).toBe('Ctrl+O')
})

test('each setting of requests, proxy and certificates changes what it names, and nothing beside it', async () => {
  vi.useRealTimers()
  // Each opened file dialog takes the next entry, so the order of the presses below must match
  // this list. The null is a dialog closed without a choice.
  const picked = ['/ca.pem', '/other.pem', '/ann.crt', '/ann.key', null, '/bob.p12']
  vi.stubGlobal('appSettingsApi', {})
  const entry = (id: string, port: string) => {
    return { id, port, host: 'a.test', certPath: '', keyPath: '', pfxPath: `/${id}.p12`, passphrase: '' }
  }
  // The port equals the id, so a removed or mixed-up entry shows in the final comparison.
  const tls = { ...defaultSettings.tls, clientCertificates: ['1', '2', '3'].map((id) => entry(id, id)) }
  useAppSettingsStore.setState({
    settings: { ...defaultSettings, tls },
    pickFile: async () => picked.shift() ?? null,
  })
  const { unmount } = render(<WorkspaceSettings />)
  const press = (label: string) => act(async () => void fireEvent.click(screen.getByLabelText(label)))
  const click = (text: string, at = 0) => fireEvent.click(screen.getAllByText(text)[at]!)
  const fill = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  // Looks inside the options only, since the same words may stand elsewhere on the screen.
  const choose = async (label: string, option: string) => {
    await press(label)
    fireEvent.click(await screen.findByText(option, { selector: '[role="option"] *' }))
  }
  for (const toggle of ['Follow redirects', 'Disable Cookie storage']) await press(toggle)
  await choose('HTTP version', 'HTTP/2')
  await choose('Proxy mode', 'Custom')
  fill('Proxy URL', 'http://proxy:8080')
  fill('Username', 'ann')
  fill('Password', 'hunter2')
  fill('Proxy bypass', 'localhost')
  // Trust begins with a file, and ends with it.
  await press('Enable custom CA certificates')
  expect(screen.getByText('ca.pem')).toBeTruthy()
  // Clearing the file also switches the trust off.
  await press('Clear PEM file')
  expect(screen.getByLabelText<HTMLInputElement>('Enable custom CA certificates').checked).toBe(false)
  await press('Select File: PEM file')
  // The file is still there when it is trusted again.
  await press('Enable custom CA certificates')
  // Switches it on again without a dialog; a dialog would take /ann.crt from the list and shift
  // each later choice.
  await press('Enable custom CA certificates')

  // The second of three goes; 1 and 3 remain in their order.
  click('Remove', 1)
  const add = () => screen.getByText<HTMLButtonElement>('Add').closest('button')!
  click('Add Certificate')
  fill('Host', 'B.test')
  await press('Select: CRT file')
  // A certificate without its key is not enough.
  expect(add().disabled).toBe(true)
  await press('Select: KEY file')
  // Ports end at 65535.
  fill('Port', '70000')
  expect(add().disabled).toBe(true)
  fill('Port', '8443')
  fill('Passphrase', 'open')
  fireEvent.click(add())
  click('Add Certificate')
  fill('Host', '*')
  // Who leaves the choice of a file has chosen none.
  await press('Select: PFX file')
  expect(add().disabled).toBe(true)
  await press('Select: PFX file')
  fireEvent.click(add())
  unmount()
  const own = { id: expect.any(String), passphrase: '', certPath: '', keyPath: '', pfxPath: '', port: '' }
  // Real time runs here, so parts may have been saved on the way; only the last call has to hold
  // everything. The host typed as B.test arrives in lower case.
  expect(save).toHaveBeenLastCalledWith({
    ...defaultSettings,
    followRedirects: false,
    disableCookies: true,
    protocolVersion: 'http2',
    proxy: {
      mode: 'custom',
      url: 'http://proxy:8080',
      username: 'ann',
      password: 'hunter2',
      bypass: 'localhost',
    },
    tls: {
      caEnabled: true,
      caCertPath: '/other.pem',
      clientCertificates: [
        entry('1', '1'),
        entry('3', '3'),
        {
          ...own,
          host: 'b.test',
          port: '8443',
          certPath: '/ann.crt',
          keyPath: '/ann.key',
          passphrase: 'open',
        },
        { ...own, host: '*', pfxPath: '/bob.p12' },
      ],
    },
  })
  vi.unstubAllGlobals()
})

test('the layout changes at once, its sizes are given back, and nothing is counted against the will of its user', async () => {
  vi.useRealTimers()
  const reset = vi.fn()
  window.addEventListener('korrindal:reset-layout', reset)
  const { unmount } = render(<WorkspaceSettings />)
  // The orientation lives in a store of its own, which is why the one save at the end doesn't
  // contain it.
  const orientation = () => useLayoutSettingsStore.getState().layoutSettings.splitterOrientation
  for (const [option, wanted] of [
    ['Stacked', 'vertical'],
    ['Side by side', 'horizontal'],
  ] as const) {
    fireEvent.click(screen.getByRole('combobox', { name: 'Panel layout' }))
    fireEvent.click(await screen.findByText(option, { selector: '[role="option"] *' }))
    await waitFor(() => expect(orientation()).toBe(wanted))
  }
  fireEvent.click(screen.getByText('Reset'))
  expect(reset).toHaveBeenCalledOnce()
  fireEvent.click(screen.getByLabelText('Help improve Korrindal'))
  unmount()
  // The opposite of the default, whichever that is.
  const usageStatistics = !defaultSettings.usageStatistics
  expect(save.mock.calls).toEqual([[{ ...defaultSettings, usageStatistics }]])
})
