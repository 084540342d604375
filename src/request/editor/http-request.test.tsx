// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useContext, useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Parameter } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import { ChosenFormFiles } from '../chosen-form-files'
import type { FormFieldRow } from '../model/form-rows'
import type { ParameterValues } from '../model/saved-debug-request'
import { RequestResponse } from '../request-response'
import { type SettingFocus, SettingFocusContext, SettingFocusProvider } from '../setting-focus'
import { LastRunContext } from '../submit-request'
import type { VariableTextEditorProps } from '../variable-text/variable-text-editor'
import { HttpRequest, type HttpRequestProps } from './http-request'

/** What hands out the text of each field, and the variables that it offers. */
const hand = vi.hoisted(() => ({}) as Record<string, (text: string) => void>)
const offered = vi.hoisted(() => ({}) as Record<string, string[]>)
// A plain input takes the place of the editor, so that fireEvent.change can reach a field by its
// label. Vitest lifts this call above the imports, which is why the two records it fills come from
// vi.hoisted.
vi.mock('../variable-text/variable-text-editor', () => ({
  VariableTextEditor({
    value,
    ariaLabel = '',
    onChange = () => {},
    variables = [],
    invalid,
    readOnly,
  }: VariableTextEditorProps) {
    // Each render overwrites the entry, so a test that calls it gets the handler of the latest
    // render.
    hand[ariaLabel] = onChange
    offered[ariaLabel] = variables.map(({ name }) => name)
    return (
      <input
        aria-label={ariaLabel}
        aria-invalid={invalid}
        readOnly={readOnly}
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    )
  },
}))
// jsdom has no scrolling of elements; without these stubs, a component that calls either method
// would throw.
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}
// Returned, not just read, so that Vitest can wait for it: the tests find elements by their
// translated texts.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * Set on each render of Request, so that a test can read the state after its last edit.
 */
let shown: { parameters: readonly Parameter[]; values: ParameterValues }
/**
 * Plays the owner of the request: HttpRequest gets parameters and values as props and hands
 * changes back, and each change leads to a render with the new ones.
 */
function Request(first: typeof shown) {
  const [parameters, setParameters] = useState(first.parameters)
  const [values, setValues] = useState(first.values)
  shown = { parameters, values }
  return (
    <HttpRequest
      url="https://a.test/pets/{id}"
      {...shown}
      onParametersChange={setParameters}
      onValuesChange={setValues}
    />
  )
}

test('each tab changes its own parameters, and leaves those of the others alone', async () => {
  const user = userEvent.setup()
  const parameters = [
    { name: 'id', in: 'path', required: true },
    { name: 'page', in: 'query' },
    { name: 'X-Trace', in: 'header' },
    { name: 'theme', in: 'cookie' },
  ]
  // A credential that a restart has taken.
  const forgotten = { value: '', enabled: true, isForgotten: true }
  render(<Request parameters={parameters} values={{ '["header","X-Trace"]': forgotten }} />)
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByRole('textbox', { name: label }), { target: { value } })
  // Gives one line for each parameter, such as "query page 2". A parameter without a value ends
  // after its name.
  const sent = () =>
    shown.parameters.map(({ name, in: place }) => {
      // Values are stored under the place and name as JSON, such as ["query","page"]. A parameter
      // that is renamed or moved therefore needs its value under a new key.
      const value = shown.values[JSON.stringify([place, name])]?.value
      return `${place} ${name}${value ? ` ${value}` : ''}`
    })

  type('Path: id', '7')
  type('Value for page', '2')
  // The field labelled just "Name" adds a parameter to the open tab: "query sort" is expected
  // below, though it isn't among the four given.
  type('Name', 'sort')
  await user.click(screen.getByRole('tab', { name: /Headers/ }))
  type('Value for X-Trace', 'on')
  type('Name', 'X-Tenant')
  type('Value for X-Tenant', 'acme')
  // Renamed after its value was typed, so "on" has to turn up under X-Span.
  type('Name for X-Trace', 'X-Span')
  await user.click(screen.getByRole('tab', { name: /Cookie/ }))
  type('Value for theme', 'dark')
  // Sorted, so that the check doesn't depend on where an added parameter lands in the list.
  expect(sent().toSorted()).toEqual([
    'cookie theme dark',
    'header X-Span on',
    'header X-Tenant acme',
    'path id 7',
    'query page 2',
    'query sort',
  ])
  // Compares the whole entry: the isForgotten mark must not survive typing a new value.
  expect(shown.values['["header","X-Span"]']).toEqual({ value: 'on', enabled: true })
  // A value goes where its parameter goes.
  await user.click(screen.getByRole('tab', { name: /Params/ }))
  await user.click(screen.getByRole('button', { name: 'Configure id' }))
  await user.click(await screen.findByRole('tab', { name: 'Parameter' }))
  await user.selectOptions(screen.getByLabelText('Location'), 'query')
  expect(sent()).toContain('query id 7')
  await user.keyboard('{Escape}')
  // What was typed is there again on the way back.
  await user.click(screen.getByRole('tab', { name: /Params/ }))
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: 'Value for page' }).value).toBe('2')
})

/**
 * The props of the latest render, with the changes that HttpRequest has handed back.
 */
let last: Partial<HttpRequestProps>
/**
 * The first props only seed the state. The two callbacks stand after the spread, so they win over
 * any that a test passes in.
 */
function WithBodyAndAuth(first: Partial<HttpRequestProps>) {
  const [state, setState] = useState(first)
  last = state
  return (
    <HttpRequest
      {...state}
      onBodyChange={(body, contentType) => setState({ ...state, body, contentType })}
      onAuthChange={(auth) => setState({ ...state, auth })}
    />
  )
}

test('a form is filled in row by row: who fills in a field means to send it', async () => {
  const user = userEvent.setup()
  const rows = [{ id: '1', key: 'name', value: '', enabled: false }]
  render(<WithBodyAndAuth body={JSON.stringify(rows)} contentType="application/x-www-form-urlencoded" />)
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByRole('textbox', { name: label }), { target: { value } })
  // The rows travel as JSON text in the body, so they are parsed back and shortened to lines such
  // as "true name=Rex".
  const written = () =>
    JSON.parse(last.body!).map(({ key, value, enabled }: FormFieldRow) => `${enabled} ${key}=${value}`)
  type('Value 1', 'Rex')
  await user.click(screen.getByRole('button', { name: 'Add field' }))
  type('Name 2', 'age')
  type('Value 2', '3')
  await user.click(screen.getByRole('checkbox', { name: 'Enabled 2' }))
  // Row 1 began disabled and was enabled by typing its value. Row 2 was switched off by hand after
  // its value was typed, so it has to stay off.
  expect(written()).toEqual(['true name=Rex', 'false age=3'])
  await user.click(screen.getByRole('button', { name: 'Remove field 1' }))
  expect(written()).toEqual(['false age=3'])
  // Fields hand out what they hold all at once, before the first of it is drawn.
  act(() => {
    // Both handlers run before the next render. If the second one started from the rows as they
    // were last drawn, the new name would be lost and the result would be "false age=4".
    hand['Name 1']!('years')
    hand['Value 1']!('4')
  })
  // The row stays off although its value goes from 3 to 4; the row that typing enabled had an
  // empty value before.
  expect(written()).toEqual(['false years=4'])
})

test('a token that could not be got is asked for again with what was typed, and is sent until it is removed', async () => {
  const user = userEvent.setup()
  const authorize = vi.fn(async (_: object) => ({ accessToken: 'granted', refreshToken: 'again' }))
  const refresh = vi.fn(async () => ({ accessToken: 'fresh' }))
  vi.stubGlobal('oauth2Api', { authorize, refresh, cancel: async () => {} })
  // Complete but for the client ID, so the first click has to end in a message and not in a call.
  const oauth2 = {
    grantType: 'client_credentials',
    tokenUrl: 'https://a.test/token',
    clientSecret: 's',
  } as const
  render(<WithBodyAndAuth auth={{ type: 'oauth2', oauth2 }} />)
  await user.click(screen.getByRole('tab', { name: /Auth/ }))
  await user.click(screen.getByRole('button', { name: 'Get new access token' }))
  await screen.findByText('Enter Client ID.')
  fireEvent.change(screen.getByLabelText('Client ID'), { target: { value: 'me' } })
  await user.click(screen.getByRole('button', { name: 'Get new access token' }))
  await waitFor(() => expect(last.auth!.parameters?.accessToken).toBe('granted'))
  expect(screen.queryByText('Enter Client ID.')).toBeNull()
  // Exactly once covers the first click too: had that one reached authorize without a client ID,
  // there would be two calls.
  expect(authorize).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ clientId: 'me' }))
  expect(screen.getByLabelText<HTMLInputElement>('Access token').value).toBe('granted')
  await user.click(screen.getByRole('button', { name: 'Refresh' }))
  // The token from refresh has to replace "granted" in the auth that the owner holds, not just in
  // the field.
  await waitFor(() => expect(last.auth!.parameters?.accessToken).toBe('fresh'))
  await user.click(await screen.findByRole('button', { name: 'Remove token' }))
  expect(last.auth!.parameters?.accessToken).toBe('')
  expect(screen.queryByRole('button', { name: 'Remove token' })).toBeNull()
})

test('whoever is told that values are missing is led from one to the next', async () => {
  // Filled by Problem, which sits beside Request under the same provider. The test can then ask
  // for a setting from outside the form, as a view that reports a problem would.
  let lead: SettingFocus['open'] = () => {}
  function Problem() {
    lead = useContext(SettingFocusContext).open
    return null
  }
  // Three of the four are required, and they lie in two tabs. The optional page must not attract
  // the lead.
  const parameters = [
    { name: 'page', in: 'query' },
    { name: 'X-Tenant', in: 'header', required: true },
    { name: 'id', in: 'path', required: true },
    { name: 'room', in: 'path', required: true },
  ]
  render(
    <SettingFocusProvider>
      <Problem />
      <Request parameters={parameters} values={{}} />
    </SettingFocusProvider>,
  )
  // getByRole throws unless exactly one tab is selected, so this also fails if two were.
  const tab = () => screen.getByRole('tab', { selected: true }).textContent
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByRole('textbox', { name: label }), { target: { value } })
  // Starts on a tab without missing values, so that the lead has to change tabs.
  fireEvent.click(screen.getByRole('tab', { name: /Cookie/ }))
  act(() => lead('value'))
  // X-Tenant stands before both path parameters in the list, yet Params is expected first.
  expect(tab()).toMatch(/^Params/)
  type('Path: id', '7')
  type('Path: room', '12')
  act(() => lead('value'))
  // With id and room filled in, X-Tenant is the only required value left.
  expect(tab()).toMatch(/^Headers/)
  // Typing the second value must not drop the first.
  expect(shown.values).toMatchObject({ '["path","id"]': { value: '7' }, '["path","room"]': { value: '12' } })
})

test('a form sends the files that are left in it, and its fields know the chosen environment', async () => {
  const variable = { type: 'string', enabled: true, scope: 'environment' } as const
  // Makes one variable for each environment, testKey and liveKey. The form below is given "live",
  // so it may offer only the second.
  const variables = ['test', 'live'].map((serverId) => ({
    ...{ ...variable, id: serverId, name: `${serverId}Key`, value: '', serverId },
  }))
  useVariablesStore.setState({ variables })
  // The row's id is also the key under which ChosenFormFiles keeps the File objects, which is how
  // the test looks them up.
  const rows = [{ id: 'photos', key: 'photo', value: '', file: true, enabled: true }]
  const choose = vi.fn()
  render(
    <WithBodyAndAuth
      body={JSON.stringify(rows)}
      contentType="multipart/form-data"
      bodyChoice={{ documented: [], typed: [], choose, chooseFile: () => {} }}
      serverId="live"
      auth={{ type: 'basic' }}
    />,
  )
  const [first, second, third] = ['a.png', 'b.png', 'c.png'].map((name) => new File(['x'], name))
  await userEvent.upload(screen.getByLabelText('Choose file 1'), [first!, second!, third!])
  // The names are drawn only after pathOfChosen has answered for all three files, so this button
  // has to be awaited.
  await userEvent.click(await screen.findByRole('button', { name: 'Remove field: b.png' }))
  // Two files are equal to each other whatever they are called.
  const left = () => ChosenFormFiles.get('photos')?.map(({ name }) => name)
  // b.png is at place 1, and toSpliced(1, 1) takes it out of both the row's list and the kept
  // files.
  expect(left()).toEqual(['a.png', 'c.png'])
  await userEvent.click(screen.getByRole('button', { name: 'Remove field: a.png' }))
  expect(left()).toEqual(['c.png'])
  // With a.png gone, the first file left is c.png, and the row's single file name has to follow
  // it.
  expect(JSON.parse(last.body!)[0]).toMatchObject({ fileName: 'c.png', files: [{ name: 'c.png' }] })

  // Another kind of field begins without them.
  fireEvent.change(screen.getByLabelText('Type 1'), { target: { value: 'text' } })
  // Changing the type clears the value but keeps the name of the field.
  expect(JSON.parse(last.body!)[0]).toMatchObject({ key: 'photo', value: '', file: false })

  await userEvent.click(screen.getByRole('button', { name: '+ Add Content-Type' }))
  await userEvent.type(screen.getByLabelText('Content type'), 'application/vnd.pet{Enter}')
  // The typed format goes through the add function of MultiBody, which remembers it and then calls
  // choose.
  expect(choose).toHaveBeenCalledExactlyOnceWith('application/vnd.pet')

  await userEvent.click(screen.getByRole('tab', { name: /Auth/ }))
  // One label belongs to the form, the other to basic auth. The record keeps what each field was
  // last offered, so the form's entry can still be read after the change to the Auth tab.
  for (const label of ['Name 1', 'Username']) {
    expect(offered[label]).toContain('liveKey')
    expect(offered[label]).not.toContain('testKey')
  }
})

test('each format is chosen once, a tab tells what is set up in it, and a wrong address where it is typed', async () => {
  const user = userEvent.setup()
  const choose = vi.fn()
  const follow = vi.fn()
  // Builds the same element with some props replaced, so that rerender updates the mounted request
  // and its state is kept.
  const request = (props: Partial<HttpRequestProps>) => (
    <HttpRequest
      url="https://a.test/pets"
      parameters={[{ name: 'id', in: 'path', required: true }]}
      unknownQuery={['pgae']}
      bodyChoice={{ documented: ['application/json', 'text/csv'], typed: [], choose, chooseFile: () => {} }}
      documentedSignIn={{ type: 'bearer', follow }}
      {...props}
    />
  )
  const { rerender } = render(request({}))
  // The address has no {id} although the parameter is a path one. getByText throws when nothing
  // matches, so this call and the next are checks without an expect.
  screen.getByText(/path placeholder for id/)
  screen.getByText('pgae: the specification has no such parameter')
  const tab = (name: RegExp) => screen.getByRole('tab', { name })
  const isSetUp = (name: RegExp) => tab(name).querySelector('[aria-label="Configured"]') !== null
  // Documented formats and a documented sign-in don't count as set up; only a body and an auth of
  // the request do, as the next render shows.
  expect([isSetUp(/^Body/), isSetUp(/^Auth/)]).toEqual([false, false])
  rerender(request({ body: '{}', auth: { type: 'basic' } }))
  expect([isSetUp(/^Body/), isSetUp(/^Auth/)]).toEqual([true, true])

  await user.click(tab(/^Body/))
  const format = (name: string) => user.click(screen.getByRole('button', { name: `Select format: ${name}` }))
  await format('application/json')
  // This format is already the one shown, and MultiBody calls choose only for a different one.
  expect(choose).not.toHaveBeenCalled()
  await format('text/csv')
  expect(choose).toHaveBeenCalledExactlyOnceWith('text/csv')
  await user.click(screen.getByRole('button', { name: '+ Add Content-Type' }))
  await user.keyboard('a{Escape}')
  expect(screen.queryByLabelText('Content type')).toBeNull()

  await user.click(tab(/^Auth/))
  await user.click(screen.getByRole('combobox', { name: 'Authorization type' }))
  await user.click(await screen.findByRole('option', { name: /as documented/ }))
  await waitFor(() => expect(follow).toHaveBeenCalledOnce())
})

test('where a request and its answer take turns, the one that somebody waits for is in front', async () => {
  // jsdom does no layout and reports 0 for these sizes, so the getters give a small area in which
  // request and answer take turns.
  vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(500)
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(300)
  let lead: SettingFocus['open'] = () => {}
  function Problem() {
    lead = useContext(SettingFocusContext).open
    return <p>Answer</p>
  }
  // A changed sentAt is what tells the view that another request went out; everything else stays
  // the same between renders.
  const view = (sentAt: number) => (
    <LastRunContext value={{ sentAt }}>
      <RequestResponse request={<p>Request</p>} response={<Problem />} />
    </LastRunContext>
  )
  const { rerender, container } = render(view(0))
  const front = () => container.querySelector<HTMLElement>('.kr-request-response')!.dataset.front
  expect(front()).toBe('request')
  rerender(view(1))
  expect(front()).toBe('response')
  // The call comes from inside the answer, and has to bring the request to the front because the
  // setting is there.
  act(() => lead('auth'))
  expect(front()).toBe('request')
  fireEvent.click(screen.getByRole('radio', { name: 'Response' }))
  expect(front()).toBe('response')
  // Same sentAt as before: a mere render has to keep what was picked by hand, and must not repeat
  // the earlier lead to "auth".
  rerender(view(1))
  expect(front()).toBe('response')
  // The getters were replaced on Element.prototype, which the next test shares.
  vi.restoreAllMocks()
})

test('while a request runs, nothing of it can be changed', async () => {
  const user = userEvent.setup()
  const rows = [{ id: 'a', key: 'name', value: 'Rex', enabled: true }]
  render(
    <HttpRequest
      readOnly
      url="https://a.test/pets/{id}"
      parameters={[
        { name: 'id', in: 'path', required: true },
        { name: 'page', in: 'query' },
      ]}
      auth={{ type: 'basic' }}
      body={JSON.stringify(rows)}
      contentType="multipart/form-data"
    />,
  )
  // What only shows more stays in reach.
  const looks = /^(Configure|Select|Resize) | tab$/
  // Collects entries such as "Params: Value for page" over all tabs, so that a failure lists every
  // control that was left open and not just the first.
  const open: string[] = []
  for (const tab of screen.getAllByRole('tab')) {
    await user.click(tab)
    // Queried again after each click, because the list is fixed once made and the panes change
    // with the tab.
    const controls = document.querySelectorAll<HTMLInputElement>(
      '[data-pane] :is(input, select, textarea, button)',
    )
    // Selects and buttons have no readOnly property, so they pass only when disabled; inputs and
    // text areas may be either.
    for (const { disabled, readOnly, ariaLabel, textContent } of controls) {
      const name = ariaLabel || textContent || ''
      // Controls are let through by name: "Configure id" matches the pattern and may stay enabled,
      // while "Remove field 1" may not.
      if (!disabled && !readOnly && !looks.test(name)) open.push(`${tab.textContent}: ${name}`)
    }
  }
  expect(open).toEqual([])
})
