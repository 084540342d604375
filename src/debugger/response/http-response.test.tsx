// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { RequestState } from '../../request/model/sending/request-state'
import { SubmitRequest } from '../../request/submit-request'
import { createDebugSessionStore } from '../session/debug-session-store'
import { HttpResponse } from './http-response'
import { RunResponse } from './run-response'

vi.mock('../../editor', () => ({ LazyCodeEditor: ({ value }: { value: string }) => <pre>{value}</pre> }))
// jsdom lays nothing out and lacks this method, so a component that scrolls a tab into view would
// throw here.
Element.prototype.scrollIntoView = () => {}
// Returning the promise makes Vitest wait for the texts. Without them, no button or tab could be
// found by its English name.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * Makes a new object at every call. That matters here, because reading places are kept by the
 * identity of a response, not by its content.
 */
const answer = (status: number, body: string) => ({ status, statusText: 'Yes', headers: { a: 'b' }, body })

test('the last answer stays in view until the next begins, and an error takes its place', async () => {
  const user = userEvent.setup()
  // Both objects live through all the renders below, so going from one to the other is a real
  // change of response and going back is not a new one.
  const [first, second] = [answer(200, 'first'), answer(201, 'second')]
  const { rerender } = render(<HttpResponse response={first} />)
  await screen.findByText('first')
  screen.getByText('200 Yes')
  // A response together with hasBegun false counts as old: its body stays, while the status bar
  // says that something is awaited instead of "200 Yes".
  rerender(<HttpResponse response={first} waiting={{ since: 0, hasBegun: false }} />)
  screen.getByText('first')
  expect(screen.queryByText('200 Yes')).toBeNull()
  // Its beginning belongs to the new one.
  rerender(<HttpResponse response={second} waiting={{ since: 0, hasBegun: true }} />)
  await screen.findByText('second')
  screen.getByText('201 Yes')

  // An error hides the status bar as well as the body, which is why the old status must be gone.
  rerender(<HttpResponse response={null} error="The server hung up." requestUrl="https://a.test" />)
  screen.getByRole('alert')
  expect(screen.queryByText('201 Yes')).toBeNull()
  // The skipped assertion stands first on purpose: the line about the failure has to step over it
  // and name the second one, "is old".
  const report = {
    ...{ passed: false, prerequest: [], test: [] },
    assertions: [
      { name: 'is left out', passed: false, skipped: true },
      { name: 'is old', passed: false, skipped: false },
    ],
  }
  rerender(<HttpResponse response={first} report={report as never} />)
  await screen.findByText('first')
  expect(screen.getByRole('alert').textContent).toContain('is old')
  // This button lies in the line about the failure and switches to the Assertions tab, where the
  // same name appears in the list.
  await user.click(screen.getByRole('button', { name: /assertions/i }))
  await screen.findByText(/· is old/)
  // A script that broke before the request is told of like one after it.
  const broken = [{ target: 'Before request', error: { message: 'x is not defined' } }]
  // With no assertions left, the failure line has no name to show and falls back to the message of
  // the first broken script. The Assertions tab, still open from the click above, lists it after
  // its target.
  rerender(
    <HttpResponse response={first} report={{ ...report, assertions: [], prerequest: broken } as never} />,
  )
  await screen.findByText(/^Before request: x is not defined/)
  // Stopped needs both no response and no waiting. The chosen tab has outlived every rerender, so
  // Raw must be picked before its text can be read.
  rerender(<HttpResponse isStopped />)
  screen.getByText('Stopped')
  await user.click(screen.getByRole('tab', { name: 'Raw' }))
  screen.getByText(/^You have stopped the request/)
})

// Each round mounts the component anew, so no React state carries over. Only the place that is
// kept for the response object can bring the tab back.
test('who comes back to an answer finds it as it was left', async () => {
  const user = userEvent.setup()
  const [first, second] = [answer(200, 'first'), answer(200, 'second')]
  const selected = () => screen.getByRole('tab', { selected: true }).textContent
  // The second answer is visited twice, so its later tab, Raw, has to replace Console.
  for (const [response, tab] of [
    [first, 'Response headers'],
    [second, 'Console'],
    [second, 'Raw'],
  ] as const) {
    render(<HttpResponse response={response} />)
    await user.click(screen.getByRole('tab', { name: new RegExp(tab) }))
    cleanup()
  }
  // They are asked for in another order than they were visited in, so one tab remembered for
  // everything would fail at the first answer.
  for (const [response, tab] of [
    [second, 'Raw'],
    [first, 'Response headers'],
  ] as const) {
    render(<HttpResponse response={response} />)
    expect(selected()).toContain(tab)
    cleanup()
  }
})

test('of two documents that came as files, each is shown and saved as itself', async () => {
  const made: Blob[] = []
  // push returns the new length, so the first blob gets the address blob:1 and lies at index 0.
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${made.push(file as Blob)}`)
  vi.spyOn(URL, 'revokeObjectURL').mockReturnValue()
  const names: string[] = []
  // Records the name of the file instead of following the link, which jsdom cannot do.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download)
  })
  // The body is empty and all content sits in the data URL, as it does for a file that is no text.
  const pdf = (text: string) => ({
    ...answer(200, ''),
    media: `data:application/pdf;base64,${btoa(text)}`,
  })
  const view = (text: string) => (
    <HttpResponse
      response={pdf(text)}
      sent={{ method: 'GET', url: `https://a.test/files/${text}.pdf?page=1`, headers: {} }}
    />
  )
  const { rerender } = render(view('one'))
  // Goes back from the address in the frame to the blob: blob:2 gives 2, less one is made[1].
  const shown = async () => {
    const { src } = await screen.findByTitle<HTMLIFrameElement>('Preview')
    return made[Number(src.slice('blob:'.length)) - 1]!.text()
  }
  expect(await shown()).toBe('one')
  rerender(view('two'))
  // The address is made in an effect after the render, so the frame may still show the first
  // document for a moment; hence the retries.
  await vi.waitFor(async () => expect(await shown()).toBe('two'))
  await userEvent.click(screen.getByRole('button', { name: 'Download file' }))
  // No header names this file, so its name is the end of the path, without ?page=1.
  expect(names).toEqual(['two.pdf'])
})

test('an answer is saved with the bytes that came, under the name that its server gives it', async () => {
  const saved: Blob[] = []
  const names: string[] = []
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${saved.push(file as Blob)}`)
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download)
  })
  // Both rules for names are at work: %C3%A9 is decoded to é, and the slash becomes an underscore,
  // since a name must not lead into a folder.
  const headers = { 'Content-Disposition': 'attachment; filename="caf%C3%A9/menu.txt"' }
  // The one byte E9 is é in Latin-1, while the body saved as UTF-8 would be the two bytes C3 A9.
  // So the check below tells which of them was written.
  render(<HttpResponse response={{ ...answer(200, 'é'), headers, bytes: btoa('\xe9') }} />)
  await userEvent.click(screen.getByRole('button', { name: 'Download file' }))
  expect(names).toEqual(['café_menu.txt'])
  expect([...new Uint8Array(await saved[0]!.arrayBuffer())]).toEqual([0xe9])
})

test('all of an answer that was too large is asked for once, and the request keeps its limit', async () => {
  const settings = { maxResponseSize: 1000 }
  // The cut named "size" is what brings up the button to get the rest.
  const result = { ...answer(200, 'beginning'), size: 1000, cut: 'size' }
  const store = createDebugSessionStore({ settings } as RequestState, { result } as never)
  const limits: unknown[] = []
  // Reads the limit at the very moment of sending, since it is raised for that run alone.
  const submit = () => limits.push(store.getState().settings.maxResponseSize)
  render(
    <SubmitRequest value={submit}>
      <RunResponse store={store} protocol="HTTP" />
    </SubmitRequest>,
  )
  await userEvent.click(screen.getByRole('button', { name: 'Send again and get all of it' }))
  // 32 MiB, that is 33,554,432 bytes, and a single entry means a single sending.
  expect(limits).toEqual([32 * 2 ** 20])
  expect(store.getState().settings).toEqual(settings)
})

test('a long answer that is still being read shows nothing of the one before', async () => {
  const late: (() => void)[] = []
  // A worker that holds its replies back until the test lets them go, so the time in between can
  // be looked at.
  class Indenter {
    onmessage = (_: { data: unknown }) => {}
    constructor() {
      // A microtask runs after the constructor has returned, when its maker has had the chance to
      // set onmessage. Called directly, it would reach the empty default.
      queueMicrotask(() => this.onmessage({ data: null }))
    }
    postMessage(text: string) {
      late.push(() => this.onmessage({ data: { result: text } }))
    }
  }
  vi.stubGlobal('Worker', Indenter)
  const long = (word: string) => answer(200, `${word} ${'.'.repeat(60_000)}`)
  async function arrive() {
    // Exactly one job may be waiting. Taking it out empties the list, so the next call waits for
    // the job of the next answer.
    await vi.waitFor(() => expect(late).toHaveLength(1))
    await act(async () => late.shift()!())
  }
  const { rerender } = render(<HttpResponse response={long('first')} />)
  await arrive()
  await screen.findByText(/^first/)
  rerender(<HttpResponse response={long('second')} />)
  // The second text has not come yet, and the first must not fill the gap.
  expect(screen.queryByText(/^first/)).toBeNull()
  await arrive()
  await screen.findByText(/^second/)
})

test('what was sent is shown without its secrets until somebody asks for them', async () => {
  // The same secret sits in the query and in a header, and below in a cookie, next to harmless
  // values that must stay readable.
  const sent = {
    method: 'GET',
    url: 'https://a.test/pets?page=2&api_key=k-7Q2xv9Lm',
    headers: { Accept: 'text/plain', Authorization: 'Bearer k-7Q2xv9Lm' },
  }
  render(<HttpResponse response={{ ...answer(200, 'x'), cookies: { id: 'k-7Q2xv9Lm' } }} sent={sent} />)
  await userEvent.click(screen.getByRole('button', { name: 'Response details' }))
  const details = (await screen.findByText(/^GET/)).textContent
  expect(details).toContain('page=2')
  expect(details).not.toContain('k-7Q2xv9Lm')
  await userEvent.keyboard('{Escape}')
  await userEvent.click(screen.getByRole('tab', { name: /headers/i }))
  const text = () => screen.getByRole('tabpanel').textContent
  expect(text()).toContain('text/plain')
  expect(text()).toContain('page=2')
  expect(text()).not.toContain('k-7Q2xv9Lm')
  // The buttons are collected once, before the first click, so it does not matter if their labels
  // change as they are pressed.
  for (const button of screen.getAllByRole('button', { name: /^Show/ })) await userEvent.click(button)
  // Once each for the address, the Authorization header and the cookie.
  expect(text().match(/k-7Q2xv9Lm/g)).toHaveLength(3)
})
