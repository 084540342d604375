// @vitest-environment jsdom
import { act, cleanup, fireEvent, renderHook, screen, waitFor, within } from '@testing-library/react'
import { buildSchema, introspectionFromSchema } from 'graphql'
import { expect, test, vi } from 'vitest'
import { useDocumentProblems } from '../../documents/active-document/document-problems'
import { keepNamedRequests } from '../../documents/requests/named-requests'
import { useCiGuideStore } from '../../platform/panels/ci-guide-store'
import {
  answer,
  ask,
  choose,
  discover,
  event,
  host,
  open,
  openTab,
  press,
  saved,
  type,
  user,
} from './test/open-operation'
import { isUnsaved } from './unsaved'

test('a connection shows what comes, the reply to each message apart; what is read stays when more comes', async () => {
  // `open` returns the store of the request, so a test can compare what is on the screen with what
  // is held.
  const store = open('/live', 'get')
  await press('Connect')
  await screen.findByText(/^Connected · 0/)
  await event({ kind: 'text', data: 'news' })
  await press('Send message')
  await event({ kind: 'text', data: 'hello back' })
  await event({ kind: 'text', data: 'more news' })
  // Three messages have come by now; the one that was sent is not counted.
  await screen.findByText(/^Connected · 3/)
  // The element holds exactly this text: neither 'news', which came before the sending, nor 'more
  // news' after it is joined to the reply.
  expect(screen.getByText('hello back').tagName).toBe('PRE')

  await user.click(screen.getByRole('tab', { name: 'Session log' }))
  const log = within(screen.getByRole('region', { name: 'Response' }))
  // Looks the article up anew at each call, because another message may be on view by then.
  const read = () => log.getByRole('article').querySelector('pre')!.textContent
  expect(read(), 'the newest').toBe('more news')
  // Until a message is picked the log follows the newest one. After this click 'latest' raises the
  // count to 4 but must not push 'hello back' out of view.
  await user.click(log.getByRole('button', { name: /hello back/ }))
  await event({ kind: 'text', data: 'latest' })
  await screen.findByText(/^Connected · 4/)
  expect(read()).toBe('hello back')
  fireEvent.change(log.getByLabelText('Filter messages'), { target: { value: 'news' } })
  // Of the four messages that came, 'news' and 'more news' contain the filter's text.
  expect(log.getAllByRole('listitem')).toHaveLength(2)
  await openTab('Hello · Response')
  // `log` is bound to the region, which stays while its tabs change, so this shows that the list
  // has gone from the same place.
  expect(log.queryByRole('listitem')).toBeNull()
  expect(screen.getByText('hello back').tagName).toBe('PRE')
  await openTab('Session log')

  // Another message has no reply yet.
  await press('Bye')
  expect(screen.getByRole('tab', { name: 'Bye · Response' }).ariaDisabled).toBe('true')
  await press('Disconnect')
  await screen.findByText(/^Closed · 4/)
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send message' }).disabled).toBe(true)
  await press('Clear')
  await waitFor(() => expect(log.queryAllByRole('listitem')).toEqual([]))
  await press('TLS disabled')
  await user.click(await screen.findByRole('button', { name: 'Enable TLS', pressed: false }))
  // Switching TLS on and off changes the scheme from ws to wss and back, while host and path stay
  // as they are. The field is read the first time and the store the second, so both are seen to
  // follow.
  expect(screen.getByLabelText<HTMLInputElement>('Request URL').value).toBe('wss://a.test/live')
  await user.click(await screen.findByRole('button', { name: 'Disable TLS', pressed: true }))
  expect(store.getState().url).toBe('ws://a.test/live')
})

test('an address is typed and pasted piece by piece, and a path alone leads back to the own server', async () => {
  const store = open('/pets', 'get')
  const field = screen.getByLabelText<HTMLInputElement>('Request URL')
  // Sets the whole value in one step, as a field reports it, without a key for each letter.
  const typeIn = (value: string) => fireEvent.change(field, { target: { value } })
  const paste = (text: string) => fireEvent.paste(field, { clipboardData: { getData: () => text } })
  typeIn('https://b.test/login?next=')
  // `fireEvent` returns false when a handler has prevented the default. True therefore means that
  // the field inserts the text itself: after `next=` a pasted address is a value within the one
  // already typed, not a new address.
  expect(paste('https://c.test/home'), 'left to the field').toBe(true)
  // The simulated paste inserts nothing by itself, so an unchanged address shows that no handler
  // has replaced it.
  expect(store.getState().url).toBe('https://b.test/login?next=')
  fireEvent.blur(field)
  typeIn('/cats')
  fireEvent.blur(field)
  // The path is joined to the server of the document, a.test, and not to b.test, which stood in
  // the field just before.
  expect(store.getState().url).toBe('https://a.test/cats')
  typeIn('')
  // In an empty field the paste is taken over by the handler, hence false, and the address reaches
  // the store without a change event.
  expect(paste('https://c.test/home?page=2')).toBe(false)
  expect(store.getState().url).toContain('https://c.test/home')
})

test('each format of a body has its own text', async () => {
  const store = open('/add', 'post')
  act(() => store.setState({ body: '{"name": "Tom"}' }))
  await user.click(screen.getByRole('tab', { name: /Body/ }))
  // Returns the text that the store holds after the switch, not what an editor shows.
  const bodyAs = async (format: string) => {
    await press(`Select format: ${format}`)
    return store.getState().body
  }
  expect(await bodyAs('application/xml')).toBe('<pet/>')
  // Coming back to JSON proves something only because the XML text stood in between: what was
  // typed has to be kept while another format is in use.
  expect(await bodyAs('application/json')).toBe('{"name": "Tom"}')
})

test('a program on this machine is started with all that was set for it', async () => {
  const policy = { enabled: true, allowCommands: ['pets'], allowEnv: ['HOME', 'TOKEN'], allowCwdRoots: [] }
  // Stands before the view is opened, so that the policy is there whenever the view reads it. The
  // fields for HOME and TOKEN and the command 'pets' used below are the ones it allows.
  vi.stubGlobal('stdioPolicyApi', { get: async () => ({ success: true, ...policy }) })
  const store = open('/program', 'post')
  const config = store.getState().protocolConfig
  await press('Protocol: HTTP')
  await user.click(await screen.findByRole('menuitemradio', { name: 'STDIO' }))
  // Choosing STDIO may change the transport alone; the rest of the configuration has to survive.
  expect(store.getState().protocolConfig).toEqual({ ...config, transport: 'stdio' })
  type('HOME', '/srv')
  type('TOKEN', 's3cret')
  // Each line is one argument: two lines give two entries, and the spaces in '--to the end' split
  // nothing.
  type('Arguments (one per line; do not add shell quotes)', '--all\n--to the end')
  await user.click(screen.getByRole('combobox', { name: 'Command' }))
  await user.click(await screen.findByRole('option', { name: 'pets' }))
  await press('Connect')
  const env = { HOME: '/srv', TOKEN: 's3cret' }
  await waitFor(() =>
    expect(ask).toHaveBeenCalledWith(
      expect.objectContaining({ command: 'pets', args: ['--all', '--to the end'], env }),
    ),
  )
})

test('the message to an agent stays as it was typed when the way to it is changed', async () => {
  const store = open('/ask', 'post')
  // Replaces whatever sample text the body came with, so the test does not depend on its wording.
  const typed = store.getState().body.replace(/"text": ".*"/, '"text": "Sell my cat"')
  act(() => store.setState({ body: typed }))
  await user.selectOptions(screen.getByLabelText('Method'), 'SendStreamingMessage')
  // The whole text is compared: only the method's name may differ, while the typed message, the
  // layout and any ids stay.
  expect(store.getState().body).toBe(typed.replace('SendMessage', 'SendStreamingMessage'))
})

test('who is refused signs in where the answer stands, and is let in', async () => {
  // Looks again at each call, as the region comes and goes during the test.
  const signIn = () => screen.queryByRole('region', { name: /^Sign-in/ })
  open('/cats', 'get')
  // This operation asks for a sign-in as soon as it is opened, before anything was sent. The end
  // of the test comes back to it.
  expect(signIn()).not.toBeNull()
  cleanup()
  open('/pets', 'get')
  // The first letter is no token yet.
  const early = () => screen.getByLabelText<HTMLInputElement>('Token')
  // Types letter by letter. If the field went away or was replaced after the 'o', the rest would
  // be lost and the value would not be 'old'.
  await user.type(early(), 'old')
  expect(early().value).toBe('old')
  // The refusal is queued before the click, since it answers the next call of `ask`.
  ask.mockResolvedValueOnce(answer(401, 'no'))
  await press('Send')
  await screen.findByText('401', { selector: '.kr-response-status' })
  const bar = screen.getByRole('region', { name: /^Sign-in/ })
  fireEvent.change(within(bar).getByLabelText('Token'), { target: { value: 's3cret' } })
  ask.mockResolvedValueOnce(answer(200, 'all pets'))
  await user.type(within(bar).getByLabelText('Token'), '{Enter}')
  await screen.findByText('all pets')
  // `bar` is the element found before the second sending, so this sees that very region leave the
  // page once the request is let in.
  await waitFor(() => expect(bar.isConnected).toBe(false))
  // The request with the new token is the last call but one, as `ask` is called once more after
  // it.
  expect(JSON.stringify(ask.mock.calls.at(-2))).toContain('s3cret')

  // Nor does the other one ask any more that was open before.
  cleanup()
  // The token was typed at /pets, yet /cats has it too: signing in holds beyond the one request.
  open('/cats', 'get')
  expect(signIn()).toBeNull()
})

test('a request is sent once, however long Enter is held and however fast somebody clicks', async () => {
  open('/pets', 'get')
  // Forgets the calls made while the view was opening, so that only those of the double click are
  // counted.
  ask.mockClear()
  await user.dblClick(screen.getByRole('button', { name: 'Send' }))
  // The button can be used again only when the sending is over; counting earlier could miss a
  // second request.
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send' }).disabled).toBe(false),
  )
  // `ask` gets other calls, too; a request is told from them by its first argument, which is an
  // object.
  expect(ask.mock.calls.filter(([asked]) => typeof asked === 'object')).toHaveLength(1)
  const isPressed = (repeat: boolean) =>
    fireEvent.keyDown(screen.getByRole('button', { name: 'Send' }), { key: 'Enter', repeat })
  // The first press is left to the browser, which makes a click of it, and gives true. The
  // repeated one is prevented and gives false, so a held key sends nothing more.
  expect([isPressed(false), isPressed(true)]).toEqual([true, false])
})

test('what is typed for one tool is there again after another was tried, and each is called as it stands', async () => {
  host.discovery = { capabilities: ['find', 'buy'].map((name) => ({ kind: 'tool', name })) }
  open('/tools', 'post')
  await press('Discover capabilities')
  await user.click(await screen.findByRole('button', { name: 'find' }))
  const body = () => screen.getByLabelText<HTMLTextAreaElement>('JSON-RPC request')
  // The empty braces are the arguments of the tool's sample call; only they are filled in, and the
  // rest of the text stays.
  const typed = body().value.replace('{}', '{"name":"Rex"}')
  fireEvent.change(body(), { target: { value: typed } })
  await press('buy')
  expect(body().value).toContain('"buy"')
  await press('find')
  // The text has to match to the letter, so a sample made anew for 'find' would fail here.
  expect(body().value).toBe(typed)

  await press('Connect')
  // Nothing can be sent before the connection stands, and a click on a disabled button would do
  // nothing.
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send request' }).disabled).toBe(false),
  )
  await press('Send request')
  const params = { name: 'find', arguments: { name: 'Rex' } }
  await waitFor(() =>
    expect(ask).toHaveBeenLastCalledWith(host.sessionId, expect.objectContaining({ params })),
  )
})

test('a gRPC method is chosen among those of the server, which are asked for again after a failure', async () => {
  // Only the first discovery fails; the ones after it get the services set in `host.discovery`.
  discover.mockResolvedValueOnce({ success: false, error: 'Nobody answers.' } as never)
  host.discovery = {
    services: [
      {
        name: 'shop.Pets',
        methods: [
          { name: 'List', kind: 'unary' },
          { name: 'Watch', kind: 'server_streaming' },
        ],
      },
    ],
  }
  open('/say', 'post')
  await press('gRPC method: List')
  await user.click(await screen.findByRole('menuitem', { name: /reflection/i }))
  // The menu item is disabled while the server is being asked. It must become usable again after
  // the failure, or the second attempt below could not be made.
  await waitFor(() => expect(screen.getByRole('menuitem', { name: /reflection/i }).ariaDisabled).toBeNull())
  await user.click(screen.getByRole('menuitem', { name: /reflection/i }))
  // Watch is found only after the second attempt, once the server's services have arrived.
  await user.click(await screen.findByRole('menuitem', { name: /Watch/ }))
  await press('TLS disabled')
  await user.click(await screen.findByRole('button', { name: 'Enable TLS', pressed: false }))
  await user.click(await screen.findByRole('button', { name: 'Disable TLS', pressed: true }))
  // Having gone through TLS and back, the address must be left with http and not with https.
  expect(screen.getByLabelText<HTMLInputElement>('Request URL').value).toMatch(/^http:/)
  await user.keyboard('{Escape}')
  await press('Stream')
  await waitFor(() =>
    expect(ask).toHaveBeenCalledWith(expect.objectContaining({ service: 'shop.Pets', method: 'Watch' })),
  )
})

test('a query is put together from the schema, sent, cleared and brought back', async () => {
  const schema = buildSchema(`
    type Query { user(id: ID!): User }
    type User { name: String posts(first: Int): [Post!]! }
    type Post { title: String }
  `)
  host.discovery = { introspection: { raw: introspectionFromSchema(schema).__schema } }
  open('/graphql', 'post')
  // Waits for the checkbox, because the fields of a type show up only after the field above them
  // is ticked.
  const tick = async (name: string) => user.click(await screen.findByRole('checkbox', { name }))
  // Runs of white space become one space, so the expressions below need not know how the query is
  // laid out.
  const query = () =>
    screen.getByLabelText<HTMLTextAreaElement>('GraphQL document').value.replace(/\s+/g, ' ')
  await press('Fetch query schema')
  await tick('user')
  await tick('name')
  await tick('posts')
  await tick('title')
  fireEvent.change(screen.getByLabelText('id'), { target: { value: '42' } })
  // The name of the variable is left open; what counts is that the argument is passed by a
  // variable and not written into the query.
  await waitFor(() => expect(query()).toMatch(/user\(id: \$\w+\) { name posts { title } }/))

  await press('Send')
  const { body } = await vi.waitFor(() => {
    // Picks the call that carries the query, as fetching the schema and other things may have gone
    // through `ask` before.
    const call = ask.mock.calls.find(([asked]) => JSON.stringify(asked).includes('posts'))
    return { body: JSON.stringify(call) }
  })
  // The query itself names only a variable, so the 42 has to travel beside it.
  expect(body).toContain('42')
  await press('Clear structure')
  expect(query()).not.toContain('user')
  await press('Undo')
  expect(query()).toContain('posts { title }')
  // The box for 'name' is ticked again after the undo, so this click takes the field out. Were the
  // boxes out of step with the text that was brought back, 'name' would stay in the query.
  await tick('name')
  expect(query()).toMatch(/{ posts { title } }/)
})

test('a request that is handed on says nothing of its secrets, unless its user wants that', async () => {
  const store = open('/pets', 'get')
  act(() => {
    store.getState().setUrl('https://a.test/pets')
    store.getState().setAuth({ type: 'bearer', token: 'k-7Q2xv9Lm' })
    // Puts the secret into plain text as well, where nothing marks it as a credential; it has to
    // be found there by its value.
    store.setState({ summary: 'List as k-7Q2xv9Lm' })
  })
  await choose('Copy for LLM')
  await waitFor(async () => expect(await navigator.clipboard.readText()).toContain('/pets'))
  expect(await navigator.clipboard.readText()).not.toContain('k-7Q2xv9Lm')

  await choose('Client code')
  const dialog = within(await screen.findByRole('dialog'))
  // The button is called 'Copy' before its first use and 'Copied' afterwards, hence the default.
  const copied = async (name = 'Copied') => {
    await user.click(await dialog.findByRole('button', { name }))
    return navigator.clipboard.readText()
  }
  expect(await copied('Copy')).toMatch(/^curl .*a\.test\/pets/ms)
  expect(await copied()).not.toContain('k-7Q2xv9Lm')
  // From here on the secret is expected in the code, and it stays there when the language is
  // changed.
  await user.click(dialog.getByRole('button', { name: 'Show secrets' }))
  expect(await copied()).toContain('k-7Q2xv9Lm')
  await user.click(dialog.getByRole('combobox', { name: 'Language' }))
  await user.click(await screen.findByRole('option', { name: 'Python' }))
  expect(await copied()).toMatch(/^import .*k-7Q2xv9Lm/ms)
  await user.click(dialog.getByRole('combobox', { name: 'HTTP client' }))
  await user.click(await screen.findByRole('option', { name: /requests/i }))
  expect(await copied()).toMatch(/^import requests/m)
  // Catches the click on the download link, so no file is written and the link can be looked at
  // afterwards.
  const files = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockReturnValue()
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:1')
  await user.click(dialog.getByRole('button', { name: 'Download' }))
  // `contexts` holds the `this` of each call, here the link with its file name. One entry means
  // one download.
  expect(files.mock.contexts.map((link) => (link as HTMLAnchorElement).download)).toEqual([
    expect.stringMatching(/pets-client\.py$/),
  ])
})

test('of a request, the document learns what its user has ticked', async () => {
  const store = open('/add', 'post')
  act(() => {
    store.getState().setUrl('https://a.test/add?dry=1')
    // The user's body says Tom while the document's example says Rex, so each save shows which of
    // the two was written.
    store.setState({ body: '{"name": "Tom"}' })
  })
  const tick = async (name: RegExp) => user.click(await screen.findByRole('checkbox', { name }))
  const save = async () => {
    fireEvent.change(await screen.findByLabelText('Operation name'), { target: { value: 'Add one' } })
    await press('Update spec')
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    // The request counts as saved even when some of its changes were not ticked and so stayed out
    // of the document.
    expect(isUnsaved({ documentId: 'd', path: '/add', method: 'post' })).toBe(false)
    const { summary, parameters, requestBody } = saved.mock.lastCall![0]
    return [summary, parameters?.map(({ name }) => name), requestBody?.content?.['application/json']?.example]
  }
  await choose('Update spec…')
  // With nothing ticked only the name goes over: no parameters, and the example is still Rex.
  expect(await save()).toEqual(['Add one', undefined, { name: 'Rex' }])
  await choose('Update spec…')
  await tick(/^Update parameter definitions/)
  // The parameter comes from the `?dry=1` of the address; the body was not ticked and stays Rex.
  expect(await save()).toEqual(['Add one', ['dry'], { name: 'Rex' }])
  await choose('Update spec…')
  await tick(/^Add the body/)
  // Ticks do not last from one save to the next: the parameters ticked a moment ago are undefined
  // again, and now the body is Tom.
  expect(await save()).toEqual(['Add one', undefined, { name: 'Tom' }])
})

test('of several saved ways to call an operation, the chosen one is sent, and the last edit comes back', async () => {
  const place = { path: '/add', method: 'post' }
  // Gives First, Second and Third the pages 1, 2 and 3, so the address that is sent tells which
  // one was chosen.
  const named = ['First', 'Second', 'Third'].map((name, at) => ({
    name,
    request: {
      method: 'POST',
      url: `https://a.test/add?page=${at + 1}`,
      body: `{"name": "${name}"}`,
      bodyType: 'application/json',
    },
  }))
  keepNamedRequests('d', place, named)
  const store = open('/add', 'post')
  // This edit is made before an example is chosen; it is what the undo at the end must bring back.
  act(() => store.setState({ body: '{"name": "Typed"}' }))
  await user.click(screen.getByRole('combobox', { name: 'Examples' }))
  await user.click(await screen.findByRole('option', { name: 'Second' }))
  await press('Send')
  // Address and body both have to be those of the second example, page=2 and its name, within the
  // recorded calls.
  await waitFor(() => expect(JSON.stringify(ask.mock.calls)).toMatch(/"querystring":"page=2".*Second/))
  // Puts the focus on the list of examples and not into a text, whose own undo would take the
  // keys.
  act(() => screen.getByRole('combobox', { name: 'Examples' }).focus())
  await user.keyboard('{Control>}z{/Control}')
  expect(store.getState().body).toBe('{"name": "Typed"}')
})

test('a request leads to its text and to the tests of every push, and its operation gets another method', async () => {
  open('/add', 'post')
  // Watches which place in the document is asked for, as a list of keys from the top of the
  // document.
  const { result } = renderHook(() => useDocumentProblems(({ asked }) => asked))
  await choose('Edit source')
  expect(result.current).toEqual(['paths', '/add', 'post'])
  await openTab(/^Assertions/)
  await press('Continuous integration')
  expect(useCiGuideStore.getState().open).toBe(true)

  await choose('Update spec…')
  await screen.findByLabelText('Method')
  await user.keyboard('{Escape}')
  // The first dialog must be gone before the next is opened, or the search for 'Method' could
  // still find its field.
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await choose('Update spec…')
  fireEvent.change(await screen.findByLabelText('Method'), { target: { value: 'PUT' } })
  await press('Update spec')
  // The empty object leaves the operation itself open. What is checked is the second argument, the
  // place to move to: the same path under the new method.
  await waitFor(() => expect(saved.mock.lastCall).toMatchObject([{}, { path: '/add', method: 'PUT' }]))
})
