// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand'
import type { JsonObject } from '../../base/record'
import { i18nReady } from '../../platform/texts-ready'
import { NamedRequestsBar } from '../request-pane/named-requests-bar'
import type { DebugSession } from '../session/debug-session'
import { GrpcMethodSlot } from './grpc/grpc-method-slot'
import { McpStdioSettings } from './mcp/mcp-stdio-settings'

// jsdom implements neither method on elements, so a component that scrolls to its chosen item
// would throw without these.
Element.prototype.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}
// Returned rather than just called on, so that Vitest waits for the texts: the tests below find
// fields by their labels.
beforeEach(() => i18nReady)
// Without this, queries by role would also find what the test before had rendered.
afterEach(cleanup)

// Both services have methods of the same names, so a choice that went by the method's name alone
// would fail for 'Dogs'.
test('a gRPC request calls the method that was chosen, of the service above it', async () => {
  const methods = ['List', 'Get', 'Watch'].map((name) => ({ name, kind: 'server_streaming' }))
  const services = ['Cats', 'Dogs'].map((name) => ({ name, methods }))
  // Holds just what the slot needs. `running` and `connected` are absent, which leaves the menu
  // enabled.
  const store = createStore<object>()((set) => ({
    discovery: { services },
    protocolConfig: { service: 'Cats', method: 'List', callKind: 'unary', tls: true },
    // Takes a function, as the slot passes one. `tls: true` is expected to survive each choice,
    // which shows that the config is merged and not replaced.
    setProtocolConfig: (change: (config: JsonObject) => JsonObject) =>
      set((now) => ({ protocolConfig: change((now as { protocolConfig: JsonObject }).protocolConfig) })),
  }))
  const discoverReflection = vi.fn()
  render(<GrpcMethodSlot session={{ store, discoverReflection } as unknown as DebugSession} />)
  for (const [place, service] of ['Cats', 'Dogs'].entries()) {
    fireEvent.click(screen.getAllByRole('button')[0]!)
    // 'Get' is found once for each service, in their order: place 0 belongs to 'Cats', place 1 to
    // 'Dogs'.
    const items = await screen.findAllByText('Get', { selector: '[role="menuitem"] *' })
    fireEvent.click(items[place]!)
    await waitFor(() =>
      expect(store.getState()).toMatchObject({
        protocolConfig: { service, method: 'Get', callKind: 'server_streaming', tls: true },
      }),
    )
  }
  // Choosing a method must not be taken for the menu's item that asks the server for its methods.
  expect(discoverReflection).not.toHaveBeenCalled()
})

test('a named request fills the editors, and the usual keys take that back', async () => {
  const named = ['One', 'Two', 'Three'].map((name) => ({ name, request: { url: `/${name}` } }))
  // The summary 'One' is what makes the list show the first request as the current one.
  const store = createStore(() => ({ summary: 'One' }))
  const choose = vi.fn()
  const takeBack = vi.fn(() => true)
  const session = { store, namedRequests: () => named, choose, takeBack }
  render(<NamedRequestsBar session={session as unknown as DebugSession} />)
  const list = screen.getByRole('combobox')
  expect(list.textContent).toContain('One')
  fireEvent.click(list)
  fireEvent.click(await screen.findByText('Two', { selector: '[role="option"] *' }))
  // Exactly one call, with the whole named request and not just its name.
  await waitFor(() => expect(choose.mock.calls).toEqual([[named[1]]]))
  fireEvent.keyDown(list, { key: 'z', ctrlKey: true })
  expect(takeBack).toHaveBeenCalledTimes(1)
})

test('a local program gets each of its words, its folder and its own variables', () => {
  // Mirrors the component's state at each render, so the test can read what the last change led
  // to.
  let config: JsonObject = {}
  // Each name in `allowEnv` gets a field of its own, labelled with that name.
  const policy = {
    enabled: true,
    allowCommands: ['npx'],
    allowEnv: ['REGION', 'API_KEY', 'MODE'],
    allowCwdRoots: [],
  }
  function Settings({ disabled = false }) {
    const [shown, setShown] = useState(config)
    config = shown
    const change = (patch: JsonObject) => setShown({ ...shown, ...patch })
    return <McpStdioSettings config={shown} onChange={change} policy={policy} disabled={disabled} />
  }
  const { rerender } = render(<Settings />)
  const fill = (label: string | RegExp, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  // Each line is one argument, so 'my server' keeps its space and is not split in two.
  fill(/^Arguments/, '-y\nmy server')
  fill(/^Working directory/, '/work')
  fill('REGION', 'eu')
  fill('API_KEY', 'hunter2')
  fill('MODE', 'dry')
  // Emptying a variable takes its key out of `env`: REGION was 'eu' and is gone from the result,
  // not left as ''.
  fill('REGION', '')
  expect(config).toEqual({
    args: ['-y', 'my server'],
    cwd: '/work',
    env: { API_KEY: 'hunter2', MODE: 'dry' },
  })
  fill(/^Arguments/, '')
  // No text means no arguments, not a single empty one.
  expect(config.args).toEqual([])
  // While it runs, it is what it was started as.
  rerender(<Settings disabled />)
  // A control may be locked in either way. A select has no `readOnly`, so it has to be disabled.
  const controls = [...document.querySelectorAll<HTMLInputElement>('input, textarea, select')]
  expect(controls.filter(({ disabled, readOnly }) => !disabled && !readOnly)).toEqual([])
})
