// @vitest-environment jsdom
import { render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { openEnvironmentEvent } from '../../documents/environment/open-environment-dialog'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { i18nReady } from '../../platform/texts-ready'
import { mockEnvironmentId } from '../../request/model/server-rows'
import { SettingFocusContext } from '../../request/setting-focus'
import { LastRunContext, SubmitRequest } from '../../request/submit-request'
import { ResponseError, type ResponseErrorProps } from './response-error'

test('a failed request has a way on: to a mock server that runs, to the variable that it lacks, to the assistant', async () => {
  // Buttons are found by their English names, so the texts must be loaded first.
  await i18nReady
  const user = userEvent.setup()
  const press = (name: string) => user.click(screen.getByRole('button', { name }))
  const address = 'http://127.0.0.1:4000'
  // The description names no server of its own; the address reaches the document through the
  // environment below.
  const text = { value: 'openapi: 3.1.0\npaths: {/pets: {get: {}}}\n', path: null, hash: null }
  const shop = { id: 'shop', name: 'Shop', ...text, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  // The id is made from that of the document, which ties this address to the shop.
  useVariablesStore.setState({ servers: [{ id: mockEnvironmentId('shop'), name: 'Mock', url: address }] })
  const mock = { id: '1', url: address, basePath: '', documentId: 'shop', documentName: 'Shop' }
  // Succeeds unless told otherwise. The wide return type leaves room for the failure that is put
  // in front of it later.
  const start = vi.fn(async (): Promise<object> => ({ success: true, mock }))
  // The offer to start a mock server depends on window.mockApi being there.
  vi.stubGlobal('mockApi', { start, list: async () => ({ success: true, mocks: [mock] }) })
  const submit = vi.fn()
  const error = (props: ResponseErrorProps) => (
    <SubmitRequest value={submit}>
      <ResponseError {...props} />
    </SubmitRequest>
  )

  // The key stands in the address and, through the message below, in the error as well, so both
  // have to be hidden.
  const url = `${address}/pets?api_key=q7Rt9vBxLm2`
  const failure = {
    message: `connect ECONNREFUSED ${url}`,
    code: 'network_error',
    method: 'get',
    url,
  } as const
  const { rerender, container } = render(error(failure))
  // Holds for one call: the first press fails, the second gets the default success.
  start.mockResolvedValueOnce({ success: false, error: 'The port is taken.' })
  await press('Start mock server')
  // The button is disabled while the server starts. Once it can be pressed again the failed
  // attempt is over, and only then does the absence of a sending mean something.
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: /mock/ }).disabled).toBe(false),
  )
  expect(submit).not.toHaveBeenCalled()
  await press('Start mock server')
  await waitFor(() => expect(submit).toHaveBeenCalledOnce())

  await press('Copy error')
  await press('Ask AI to troubleshoot')
  // The three ways out of this view: what is on the page, what is copied and what the assistant is
  // told.
  const told = [
    container.innerHTML,
    await navigator.clipboard.readText(),
    useTroubleshootStore.getState().prompt,
  ]
  // The address must survive in each, so hiding the key by dropping the whole URL would not pass.
  for (const each of told) {
    expect(each).toContain(`${address}/pets`)
    expect(each).not.toContain('q7Rt9vBxLm2')
  }

  // A message without any code, to show that hiding does not depend on the kind of error.
  rerender(error({ message: `Nobody knows what ${url} means.`, url }))
  expect(container.textContent).toContain('Nobody knows what')
  expect(container.innerHTML).not.toContain('q7Rt9vBxLm2')

  const errands: unknown[] = []
  window.addEventListener(openEnvironmentEvent, (event) => errands.push((event as CustomEvent).detail))
  rerender(error({ message: 'Variables id, token are not defined.', url }))
  await press('Manage environments')
  // The sentence with two names has become a list of two, which the dialog can use directly.
  expect(errands).toEqual([{ missing: ['id', 'token'] }])

  const open = vi.fn()
  const sendAsItIs = vi.fn()
  const leading = (props: ResponseErrorProps) => (
    <LastRunContext value={{ sentAt: 0, sendAsItIs }}>
      <SettingFocusContext value={{ target: null, open }}>{error(props)}</SettingFocusContext>
    </LastRunContext>
  )
  // Each error must lead to its own setting. The second has no code, so its place can come from
  // the message only.
  for (const [message, code, button, place] of [
    ['Nobody is signed in.', 'sign_in', 'Set up sign-in', 'auth'],
    ['self signed certificate', undefined, 'Open settings', 'tls'],
    ['It took too long.', 'timeout', 'Open settings', 'timeoutMs'],
  ] as const) {
    rerender(leading({ message, code, url: 'https://a.test' }))
    await press(button)
    expect(open).toHaveBeenLastCalledWith(place)
  }
  // The last of the three errors is still shown, and this button depends on the context alone, not
  // on the error.
  await press('Send anyway')
  expect(sendAsItIs).toHaveBeenCalledOnce()
})
