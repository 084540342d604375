// @vitest-environment jsdom
import { act, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../../platform/texts-ready'
import { type PreviewJob, previewReader } from '../../../request/model/preview/preview-reader'
import { DataPreview } from './data-preview'

vi.mock('../../../editor', () => ({ LazyCodeEditor: () => null }))
// jsdom lays nothing out, so the height would be 0, and the tree keeps no scroll place for a table
// without height.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)

/** Answers that are on their way; while it is absent they come at once. */
let late: (() => void)[] | undefined
/**
 * Stands in for the real worker on the same thread, with one reader for its whole life, as
 * preview.worker.ts has.
 */
class PreviewWorker {
  onmessage = (_: { data: unknown }) => {}
  read = previewReader()
  /**
   * The handler can be assigned only after the constructor has returned, so the first message
   * waits for a microtask.
   */
  constructor() {
    queueMicrotask(() => this.onmessage({ data: null }))
  }
  postMessage(job: PreviewJob) {
    // The job is read when its answer is let through, not when it is posted.
    const answer = () => this.onmessage({ data: { result: this.read(job) } })
    if (late) late.push(answer)
    else queueMicrotask(answer)
  }
}
vi.stubGlobal('Worker', PreviewWorker)

/**
 * 60 times 13 characters and 11 more make 791, so the copy below shows whether a long value
 * arrives whole.
 */
const note = `${'a long story '.repeat(60)}with an end`
/** Too long to be read on the page. */
const pets = (...names: string[]) =>
  JSON.stringify({ pets: names.map((name) => ({ name, note })), rest: '.'.repeat(60_000) })

test('a long answer is searched, opened and copied from, and never shows what was asked of another', async () => {
  await i18nReady
  const user = userEvent.setup()
  const row = (name: RegExp) => screen.findByRole('row', { name })
  const rows = () =>
    screen.getAllByRole('row').flatMap((each) => each.querySelector('[data-label]')?.textContent ?? [])
  // Lets the oldest waiting answer through, and act has React finish its work before the next
  // check.
  const arrive = () => act(async () => late!.shift()!())
  const place = {}
  const { unmount } = render(<DataPreview content={pets('Rex', 'Tom')} place={place} />)
  expect((await row(/pets/)).textContent).toMatch(/^pets2 /)
  await user.click(await row(/pets/))
  await user.click(await row(/\[1\]/))
  await user.click(await row(/a long story/))
  await user.keyboard('{Control>}c{/Control}')
  await waitFor(async () => expect(await navigator.clipboard.readText()).toBe(note))

  const search = screen.getByRole('searchbox')
  // Three letters are typed while nothing comes back, yet two answers are enough to reach the
  // count for the whole word. After the first one the status must not show what a shorter word
  // would match.
  late = []
  await user.type(search, 'Re')
  await user.type(search, 'x')
  await arrive()
  expect(screen.getByRole('status').textContent, 'of fewer letters').toBe('0')
  await arrive()
  expect(screen.getByRole('status').textContent).toBe('1/1')
  late = undefined
  await user.clear(search)
  await user.type(search, 'name')
  const at = (place: string) => waitFor(() => expect(screen.getByRole('status').textContent).toBe(place))
  await at('1/2')
  await user.click(screen.getByLabelText('Next match'))
  await at('2/2')
  await user.click(screen.getByLabelText('Previous match'))
  await at('1/2')
  // Stepping back from the first match wraps round: (0 - 1 + 2) % 2 is 1, shown as 2/2.
  await user.click(screen.getByLabelText('Previous match'))
  await at('2/2')
  // Another word begins with its first place.
  await user.clear(search)
  // The cursor stood on the second match, so 1/2 shows that a new query sets it back.
  await user.type(search, 'note')
  await at('1/2')
  await user.click(screen.getByLabelText('Clear search'))
  await waitFor(() => expect(screen.queryByRole('status')).toBeNull())
  await user.click(search)
  await user.keyboard('{Escape}')
  // Escape must give the focus to the grid, or the keys would go on into the field.
  expect(document.activeElement).toBe(screen.getByRole('treegrid'))
  const open = rows()
  // The search has led into both pets, so both are open now, and these rows serve as the measure
  // for the checks that follow.
  expect(open.filter((name) => name === 'note')).toHaveLength(2)
  await user.click(screen.getByLabelText('Collapse all'))
  await waitFor(() => expect(rows()).toEqual(['pets', 'rest']))
  await user.click(screen.getByLabelText('Expand all'))
  await waitFor(() => expect(rows()).toEqual(open))

  // Whoever marks a text wants to copy it.
  const marked = vi.spyOn(window, 'getSelection').mockReturnValue({ type: 'Range' } as Selection)
  // A click that ends a marking must not close the branch.
  await user.click(await row(/pets/))
  expect(rows()).toEqual(open)
  marked.mockRestore()
  const active = () => document.querySelector('[aria-selected="true"] [data-label]')?.textContent
  screen.getByRole('treegrid').focus()
  for (const [key, label] of [
    ['{End}', 'rest'],
    ['{Home}', 'pets'],
  ] as const) {
    await user.keyboard(key)
    await waitFor(() => expect(active()).toBe(label))
  }

  // Another request was looked at meanwhile.
  unmount()
  // The same place object goes into a fresh mount, which must bring back the same open rows.
  const { rerender } = render(<DataPreview content={pets('Rex', 'Tom')} place={place} />)
  await row(/\[1\]/)
  expect(rows()).toEqual(open)
  // The toggle still waits for its answer when other content arrives. The first answer belongs to
  // the old content and must show no rows; the second one brings Kim.
  late = []
  await user.click(await row(/pets/))
  rerender(<DataPreview content={pets('Kim')} place={{ ...place }} />)
  const isEmpty = () => screen.queryByRole('row') === null
  expect(isEmpty()).toBe(true)
  await arrive()
  expect(isEmpty()).toBe(true)
  await arrive()
  await screen.findByText('Kim')
})

// Neither permission is given here, so the frame has to come without allow-scripts.
test('a page that came back is shown, and can do nothing', async () => {
  await i18nReady
  render(<DataPreview content="<!doctype html><html><body><h1>Hello</h1></body></html>" format="html" />)
  const page = await screen.findByTitle<HTMLIFrameElement>('HTML preview')
  expect(page.srcdoc).toContain('Hello')
  expect(page.getAttribute('sandbox')).toBe('')
})
