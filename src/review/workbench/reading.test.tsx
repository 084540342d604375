// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WorkspaceChoice } from '../../bridge/services/quality'
import { i18nReady } from '../../platform/texts-ready'
import { appToaster } from '../../ui-kit/app-toaster'
import type { ColorJob } from '../code/color-lines.worker'
import type { ReviewFinding } from '../model/findings'
import { lostBeginning, type ReviewWorkspace } from '../model/records'
import { change, entry, lines, snapshotOf, workspaceOf } from '../model/test/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { openReviewRecords } from '../progress/review-records'
import { useTriage } from '../progress/triage'
import { ProjectSidebar } from '../project/project-sidebar'
import { useReviewProject } from '../project/review-project'
import { QualityPage } from '../quality-page'
import { useQualityStore } from '../quality-store'
import { useLiveReview } from '../run/live-review'
import { beginAnew, openChanges, openFile, useReviewView } from './review-view'
import { ReviewWorkbench } from './review-workbench'

/**
 * Each request for changes is turned down, so the tests go on with the workspaces they set
 * themselves, and the calls show what was asked for.
 */
const asked = vi.fn(async (_: WorkspaceChoice) => ({ success: false, error: 'Not now.' }))
const revealFile = vi.fn(async (_: string): Promise<object> => ({ success: true }))
Object.assign(window, {
  qualityApi: { reviewWorkspace: asked, onScanProgress: () => () => {}, revealFile },
  cloudHostingApi: {},
})
/**
 * Vitest lifts vi.mock above the imports. The spy has to be lifted too, or the factory below would
 * meet a variable that has no value yet.
 */
const download = vi.hoisted(() => vi.fn())
vi.mock('../overview/module-graph', () => ({ ModuleGraph: () => null }))
vi.mock('../../platform/files/download', () => ({ downloadText: download }))
/** Nobody waits for colours here. */
vi.stubGlobal(
  'Worker',
  class {
    /**
     * Does nothing until the code that makes the worker sets its own handler.
     */
    onmessage = (_: object) => {}
    postMessage({ id }: ColorJob) {
      // Answers after the caller's code has run on, as a real worker would, and closes the job
      // with one empty last part.
      queueMicrotask(() => this.onmessage({ data: { id, lines: [], isLast: true } }))
    }
  },
)
// jsdom has no CSS.escape; String gives the text back as it is.
vi.stubGlobal('CSS', { escape: String })
// jsdom does not scroll, and code that calls these would throw without them.
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}
// jsdom lays nothing out and reports a height of 0, in which a virtual list would find no room for
// rows. At 28 pixels a row, 4000 hold 142 of them.
for (const height of ['clientHeight', 'offsetHeight'] as const) {
  vi.spyOn(HTMLElement.prototype, height, 'get').mockReturnValue(4000)
}

/** A file with changes in these lines. */
const changed = (path: string, ...at: number[]) =>
  change(
    path,
    lines(60),
    lines(60, (line) => `line ${line}${at.includes(line) ? ' is new' : ''}`),
  )
/**
 * Builds the snapshot from the new text of the changes, so both tell of the same code. What is in
 * more is spread last and replaces fields of the workspace.
 */
const projectOf = (changes: ReturnType<typeof changed>[], more: Partial<ReviewWorkspace> = {}) => {
  const snapshot = {
    ...snapshotOf(Object.fromEntries(changes.map(({ path, after }) => [path, after!]))),
    root: '/shop',
  }
  return { snapshot, workspace: { ...workspaceOf(snapshot, changes), ...more } }
}
const files = [changed('a.ts', 5, 30, 55), changed('b.ts', 7), changed('src/cart.ts', 9)]
const press = async (text: string | RegExp) => fireEvent.click(await screen.findByText(text))
/**
 * Waits for the code of a file to be drawn, and finds it by the path that labels it.
 */
const code = (path: string) => screen.findByRole('group', { name: path })
const selected = () => useReviewView.getState().selected

// The queries look for English texts, so these must be loaded first. The stores are shared by all
// tests of the file, hence the fresh view and the records opened anew.
beforeEach(async () => {
  await i18nReady
  beginAnew()
  // Forgets the calls but keeps the refusing answer.
  asked.mockClear()
  await openReviewRecords('/shop')
})
// A page left mounted would answer the queries of the next test as well.
afterEach(cleanup)

test('who reads by keys is led through all that has changed, and past what was read', async () => {
  const { rerender } = render(<ReviewWorkbench {...projectOf(files)} />)
  // Written with a capital on purpose: the search finds src/cart.ts all the same.
  fireEvent.change(screen.getByLabelText('Search changed files'), { target: { value: 'Cart' } })
  // The heading of the table is a row too, so two means one file.
  expect(screen.getAllByRole('row')).toHaveLength(2)
  fireEvent.change(screen.getByLabelText('Search changed files'), { target: { value: '' } })
  fireEvent.click(within(screen.getByRole('table')).getByTitle('a.ts'))
  const rows = await code('a.ts')
  // One entry for each change of the file, in order, true where its button says that it was read.
  const read = () =>
    within(rows)
      .getAllByText(/^(Mark read|Read)$/)
      .map(({ textContent }) => textContent === 'Read')
  expect(read()).toEqual([false, false, false])
  // Moves from the first change to the second, which is the one that the plain key marks below.
  fireEvent.keyDown(rows, { key: 'n', code: 'KeyN' })
  // With Ctrl this is the browser's own reload, so it must not mark anything.
  fireEvent.keyDown(rows, { key: 'r', code: 'KeyR', ctrlKey: true })
  expect(read()).toEqual([false, false, false])
  fireEvent.keyDown(rows, { key: 'r', code: 'KeyR' })
  expect(read()).toEqual([false, true, false])
  // The first button that still says "Mark read" is that of change 1, as change 2 has been read.
  fireEvent.click(within(rows).getAllByText('Mark read')[0]!)
  expect(read()).toEqual([true, true, false])

  const search = screen.getByLabelText('Find in file')
  // Capitals again, against "is new" in the text: the three changed lines match.
  fireEvent.change(search, { target: { value: 'IS NEW' } })
  const place = () => screen.getByText(/^\d\/\d$/).textContent
  // Typing alone stands at the first match, so one Enter leads to the second and Shift with Enter
  // back.
  fireEvent.keyDown(search, { key: 'Enter' })
  expect(place()).toBe('2/3')
  fireEvent.keyDown(search, { key: 'Enter', shiftKey: true })
  expect(place()).toBe('1/3')
  fireEvent.keyDown(search, { key: 'Escape' })

  // The last one of the file leads on, and so does that of the next.
  fireEvent.keyDown(rows, { key: 'r', code: 'KeyR' })
  expect(selected()).toBe('b.ts')
  fireEvent.keyDown(await code('b.ts'), { key: 'r', code: 'KeyR' })
  expect(selected()).toBe('src/cart.ts')
  act(() => openFile('a.ts'))
  const again = await code('a.ts')
  // getByText throws when it finds nothing, so the bare call is a check in itself.
  within(again).getByText('src/cart.ts')
  fireEvent.keyDown(again, { key: 'p', code: 'KeyP' })
  // An agent takes most of it back.
  rerender(<ReviewWorkbench {...projectOf([changed('a.ts', 5), ...files.slice(1)])} />)
  // The new workspace has one change of a.ts where there were three. The next key has to wait
  // until that is drawn.
  await waitFor(() => expect(within(again).getAllByText(/^Change \d/)).toHaveLength(1))
  fireEvent.keyDown(again, { key: 'r', code: 'KeyR' })
  // b.ts comes first in the list but was read above, so it is passed over.
  await waitFor(() => expect(selected()).toBe('src/cart.ts'))
})

/**
 * Ids show up in title and evidence, so a test can tell by the text whose card it sees and whether
 * it is open.
 */
const finding = (id: string, line: number, more: Partial<ReviewFinding> = {}): ReviewFinding => ({
  ...{ id, title: `Finding ${id}`, path: 'a.ts', side: 'new', line, priority: 'P1', revision: 'revision-1' },
  ...{ category: 'security', confidence: 'high', evidence: `Seen ${id}`, recommendation: 'r' },
  ...more,
})
/**
 * Puts a finished review of a.ts into the store, as if one had run. Inside act, React has drawn it
 * before the next query.
 */
const found = (...findings: ReviewFinding[]) =>
  act(() =>
    useReviewProgressStore
      .getState()
      .update({ 'a.ts': { status: 'done', completed: 1, total: 1, judged: '', findings } }),
  )

test('each finding is judged, handed on and put away by itself', async () => {
  render(<ReviewWorkbench {...projectOf(files)} />)
  found(finding('1', 5), finding('2', 30, { hasChanged: true }), finding('3', 30), finding('4', 55))
  const results = within(screen.getByRole('list', { name: 'Files' }))
  const listed = () => results.getAllByTitle(/\.ts$/).map(({ title }) => title)
  expect(listed()).toEqual(['a.ts', 'b.ts', 'src/cart.ts'])
  fireEvent.click(screen.getByLabelText(/^Only files with issues/))
  // b.ts and src/cart.ts have no review, so the filter drops them.
  expect(listed()).toEqual(['a.ts'])
  fireEvent.click(results.getByTitle('a.ts'))
  fireEvent.click(results.getByText('Finding 2'))
  expect(useReviewView.getState().jump).toMatchObject({ path: 'a.ts', line: 30 })
  const rows = await code('a.ts')
  // The evidence is part of the open card: the press in the list has unfolded it as well as moved
  // the code.
  within(rows).getByText('Seen 2')
  fireEvent.click(within(rows).getByText('Close'))
  const cards = () =>
    within(rows)
      .getAllByText(/^Finding \d/)
      .map(({ textContent }) => textContent)
  expect(cards()).toEqual(['Finding 1', 'Finding 3', 'Finding 4'])
  fireEvent.click(within(rows).getByText('Finding 4'))
  fireEvent.click(within(rows).getByText('Mark false positive'))
  fireEvent.click(within(rows).getByText('Finding 3'))
  // Cards stand in the order of their lines, so the first of these buttons belongs to finding 3
  // and not to 4.
  fireEvent.click(within(rows).getAllByText('Confirm issue')[0]!)
  expect(useTriage.getState().dispositions).toEqual({ 3: 'confirmed', 4: 'dismissed' })
  // Two presses on the same box: the first chooses finding 3, the second takes it back, so the
  // packet below opens with an empty choice.
  for (const expected of [['3'], []]) {
    fireEvent.click(within(rows).getByLabelText('Finding 3'))
    expect(useTriage.getState().chosen).toEqual(expected)
  }

  // The first look at what goes to an agent takes all that is left, later ones what was chosen.
  const packet = async () => fireEvent.click((await screen.findAllByText(/^Agent task packet · /)).at(-1)!)
  const chosen = () => useTriage.getState().chosen
  await packet()
  // Finding 2 was closed and 4 dismissed, so neither is taken along.
  expect(chosen()).toEqual(['1', '3'])
  fireEvent.click(screen.getByLabelText(/^P1 · Finding 1/))
  await press('Review these changes')
  await packet()
  // Finding 1 was unticked before the packet was left. Opening it again does not fill the choice a
  // second time.
  expect(chosen()).toEqual(['3'])
  fireEvent.click(screen.getByLabelText(/^Select all/))
  // With one of two chosen, the box completes the choice; pressed when all are chosen, it empties
  // it.
  expect(chosen()).toEqual(['1', '3'])
  fireEvent.click(screen.getByLabelText(/^Select all/))
  fireEvent.click(screen.getByLabelText(/^P1 · Finding 3/))
  fireEvent.click(screen.getByLabelText(/^P1 · Finding 1/))
  // The store keeps the order in which the boxes were ticked.
  expect(chosen()).toEqual(['3', '1'])
  await press('Download Markdown')
  expect(download).toHaveBeenCalledWith(
    expect.any(String),
    expect.stringContaining('Finding 3'),
    expect.any(String),
  )
  // What is noted follows the order of the findings, though 3 was ticked before 1.
  expect(useTriage.getState().given).toEqual({ 'revision-1': ['1', '3'] })
})

test('the code follows a review until its user reads elsewhere, and an earlier round can be read again', async () => {
  const rounds = ['one', 'two'].map((id, at) => ({ id, endedAt: at, count: 1 }))
  // The rounds hold just the fields that the select reads, hence the cast.
  render(<ReviewWorkbench {...projectOf(files, { rounds } as unknown as Partial<ReviewWorkspace>)} />)
  act(() => openFile('a.ts'))
  // Stands in for a running review that has reached a line of this file.
  const reviews = (path: string) => act(() => useLiveReview.setState({ place: { path, line: 1 } }))
  reviews('b.ts')
  // Nobody asked to follow, so the file opened by hand stays.
  expect(selected()).toBe('a.ts')
  act(() => useReviewView.setState({ isFollowing: true }))
  reviews('src/cart.ts')
  expect(selected()).toBe('src/cart.ts')
  // Turning the wheel over the code counts as reading elsewhere and ends the following.
  fireEvent.wheel(await code('src/cart.ts'))
  reviews('b.ts')
  expect(selected()).toBe('src/cart.ts')

  // A refresh names no choice of its own, so it repeats the scope and round held in the store;
  // these are set here.
  act(() => useReviewProject.setState({ loading: false, scope: 'round', roundId: '' }))
  fireEvent.click(screen.getByLabelText('Refresh changes'))
  await waitFor(() => expect(asked).toHaveBeenLastCalledWith({ scope: 'round', roundId: '' }))
  // The select is off while changes load, and could not be opened yet.
  await waitFor(() => expect(useReviewProject.getState().loading).toBe(false))
  fireEvent.click(screen.getByLabelText('Compare against'))
  fireEvent.click(await screen.findByText(/^Round 1/, { selector: '[role="option"] *' }))
  // Round 1 is the first of the rounds though it is listed last, so the request must carry 'one'.
  await waitFor(() => expect(asked).toHaveBeenLastCalledWith({ scope: 'round', roundId: 'one' }))
})

test('a file of the project opens, and is shown in its folder, by its own menu', async () => {
  const { snapshot, workspace } = projectOf(files)
  // Part of the project but not of its changes: it can be seen under "All files" and not under
  // "Changed".
  const readme = { ...snapshot.files[0]!, path: 'README.md' }
  const whole = { ...snapshot, files: [...snapshot.files, readme] }
  // The sidebar takes no project as a prop; it reads the store.
  useReviewProject.setState({ snapshot: whole, workspace, loading: false })
  render(
    <MemoryRouter>
      <ProjectSidebar foot={null} />
    </MemoryRouter>,
  )
  await press('b.ts')
  expect(selected()).toBe('b.ts')
  expect(screen.queryByText('README.md')).toBeNull()
  await press('All files')
  await press('README.md')
  expect(selected()).toBe('README.md')
  await press('Changed')
  expect(screen.queryByText('README.md')).toBeNull()
  // Selects b.ts, so that the last check can show that the menu of cart.ts did not select cart.ts.
  await press('b.ts')
  fireEvent.contextMenu(await screen.findByText('cart.ts'))
  await press('Reveal in folder')
  expect(revealFile).toHaveBeenCalledWith('src/cart.ts')
  // Such as one that a change has deleted.
  revealFile.mockResolvedValueOnce({ success: false, error: 'There is no such file.' })
  // No toaster is mounted here, so the message is read from the call that would show it.
  const notices = vi.spyOn(appToaster, 'create')
  fireEvent.contextMenu(await screen.findByText('cart.ts'))
  await press('Reveal in folder')
  await waitFor(() => expect(notices.mock.lastCall?.[0].title).toBe('There is no such file.'))
  const copied = vi.fn(async (_: string) => {})
  // jsdom has no clipboard, so one that records what is written is put in its place.
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText: copied } })
  fireEvent.contextMenu(await screen.findByText('cart.ts'))
  await press('Copy path')
  expect(copied).toHaveBeenCalledWith('src/cart.ts')
  expect(selected()).toBe('b.ts')
})

test('names and related code lead to their place, and the tools above the code through its changes', async () => {
  const use = { name: 'new', line: 30, endLine: 30, column: 'line 30 is '.length }
  // The name "new" in a.ts stands for sum in lib.ts, so a press on it has to lead to a different
  // name in a different file.
  const binding = { local: 'new', imported: 'sum', specifier: './lib' }
  const sum = { name: 'sum', line: 9, endLine: 10 }
  const snapshot = {
    ...snapshotOf(
      Object.fromEntries([...files.map(({ path, after }) => [path, after!]), ['lib.ts', lines(20)]]),
      {
        'a.ts': entry({ imports: ['./lib'], bindings: [binding], references: [use] }),
        'b.ts': entry({ imports: ['./lib'] }),
        'lib.ts': entry({ symbols: [sum] }),
      },
    ),
    root: '/bank',
  }
  // This project has a root of its own, and its records are opened in place of those of /shop.
  await openReviewRecords('/bank')
  render(<ReviewWorkbench snapshot={snapshot} workspace={workspaceOf(snapshot, files)} />)
  found(finding('1', 5), finding('2', 30))
  // Each jump leaves a.ts, so the way back is needed before the next one, with queries bound to
  // the code as drawn then.
  const openA = async () => {
    act(() => openChanges('a.ts'))
    return within(await code('a.ts'))
  }
  const jump = () => useReviewView.getState().jump
  let rows = await openA()
  fireEvent.click(rows.getByText('Related code 1'))
  fireEvent.click(rows.getByText('Open full file'))
  expect(jump()).toEqual({ path: 'lib.ts', line: 7 })
  rows = await openA()
  fireEvent.click(rows.getByLabelText('new · lib.ts:L9'))
  const card = within(await screen.findByRole('dialog', { name: 'new · lib.ts:L9' }))
  card.getByText('line 10')
  fireEvent.click(card.getByText('Open full file'))
  expect(jump()).toEqual({ path: 'lib.ts', line: 9 })

  rows = await openA()
  // Finds the change whose surroundings carry the mark of the current one.
  const current = () =>
    screen.getAllByText(/^Change \d/).find((each) => each.closest('[data-current]'))!.textContent
  // Starts at change 1. Going back from there wraps round to the last, so the steps give 2, 1 and
  // 3.
  for (const [step, change] of [
    ['Next change', 2],
    ['Previous change', 1],
    ['Previous change', 3],
  ] as const) {
    fireEvent.click(screen.getByLabelText(step))
    expect(current()).toContain(`Change ${change}`)
  }
  fireEvent.click(screen.getByLabelText(/^Change 2 · L/))
  expect(current()).toContain('Change 2')
  fireEvent.click(screen.getByRole('combobox', { name: 'Code view' }))
  fireEvent.click(await screen.findByText('Source', { selector: '[role="option"] *' }))
  // The choice between side by side and unified is there for changes and goes away with the plain
  // source.
  await waitFor(() => expect(screen.queryByLabelText('Side by side')).toBeNull())
  act(() => useReviewView.setState({ codeView: 'changes' }))
  fireEvent.click(screen.getByLabelText('Side by side'))
  // The heading "Before" belongs to the two columns, so it tells the layouts apart.
  screen.getByText('Before')
  fireEvent.click(screen.getByLabelText('Unified'))
  expect(screen.queryByText('Before')).toBeNull()
  rows = within(await code('a.ts'))
  fireEvent.click(rows.getByText('Finding 2'))
  fireEvent.click(rows.getByText('Add to Agent task'))
  // Finding 1 is left out: the packet opens with what was chosen and does not take the rest along.
  expect(useTriage.getState().chosen).toEqual(['2'])
  expect(useReviewView.getState().isPacketOpen).toBe(true)
  // Looked for inside the packet, so that no other close button can be meant.
  fireEvent.click(within(document.querySelector<HTMLElement>('.kr-packet')!).getByLabelText('Close'))
  expect(useReviewView.getState().isPacketOpen).toBe(false)
  fireEvent.click(rows.getByText('b.ts'))
  expect(selected()).toBe('b.ts')

  await press('Project structure')
  const listed = () =>
    [...document.querySelectorAll('.kr-structure-files > li > button')].map(({ textContent }) => textContent)
  // lib.ts comes first, being the one file here that others import.
  expect(listed()).toEqual(['lib.ts', 'a.ts', 'b.ts', 'src/cart.ts'])
  await press('No static callers')
  // a.ts and b.ts import but are not imported, and src/cart.ts has no links at all, so these three
  // are left.
  expect(listed()).toEqual(['a.ts', 'b.ts', 'src/cart.ts'])
  fireEvent.change(screen.getByLabelText('Search files…'), { target: { value: 'CART' } })
  expect(listed()).toEqual(['src/cart.ts'])
  fireEvent.click(document.querySelector('.kr-structure-files [title="src/cart.ts"]')!)
  expect(selected()).toBe('src/cart.ts')
})

test('changes that could not be read are asked for again, and a lost beginning is replaced only by a press', async () => {
  const { snapshot, workspace } = projectOf(files)
  // Subscribing gives back a function that ends it; here neither does anything.
  const follow = () => () => {}
  Object.assign(window.qualityApi!, { onWorkspaceChanged: follow, onFirstChanges: follow })
  useQualityStore.setState({ snapshot, scanning: false, error: '' })
  useReviewProject.setState({ snapshot, workspace, loading: false, scope: 'round', roundId: '', error: '' })
  render(
    <MemoryRouter>
      <QualityPage foot={null} />
    </MemoryRouter>,
  )
  // The page asks for the changes by itself when it opens, and is refused.
  await screen.findByText('Not now.')
  // Drops that first request, so the exact list of calls below holds what the button caused.
  asked.mockClear()
  await press('Refresh changes')
  await waitFor(() => expect(asked.mock.calls).toEqual([[{ scope: 'round', roundId: '' }]]))
  await screen.findByText('Not now.')
  act(() => useReviewProject.setState({ error: lostBeginning }))
  fireEvent.click(screen.getAllByText('Use current code as baseline')[0]!)
  // The reset is sent after the press; showing the error alone did not ask for it.
  await waitFor(() => expect(asked).toHaveBeenLastCalledWith({ scope: 'round', reset: true }))

  const choose = vi.fn(async () => false)
  act(() => useQualityStore.setState({ snapshot: undefined, choose }))
  await press('Open a project')
  await press('Choose project')
  // Two empty lists of arguments: neither button passes its click event on to choose.
  expect(choose.mock.calls).toEqual([[], []])
})

test('a large change is read part by part, and as many files as somebody asks for', async () => {
  // Files 0 to 44 go to web and 45 to 89 to host, so each part has 45, just more than one page of
  // 40.
  const many = Array.from({ length: 90 }, (_, at) => changed(`${at < 45 ? 'web' : 'host'}/f${at}.ts`, 5))
  render(<ReviewWorkbench {...projectOf(many)} />)
  // Less one for the heading of the table.
  const rows = () => within(screen.getByRole('table')).getAllByRole('row').length - 1
  expect(rows()).toBe(40)
  await press('Show 40 more files (50 remaining)')
  expect(rows()).toBe(80)
  const parts = within(screen.getByRole('region', { name: 'Modules' }))
  // Looked up at each use, since a press may draw the button anew.
  const part = () => parts.getByTitle('web')
  fireEvent.click(part())
  // Choosing a part starts again at 40, though 80 files were shown before; 5 of its 45 remain.
  expect(rows()).toBe(40)
  await press('Show 40 more files (5 remaining)')
  expect(rows()).toBe(45)
  await press('Clear filter')
  fireEvent.click(part())
  fireEvent.click(part())
  // The second press on the same part takes the filter off, and the list is back at its first 40
  // of 90.
  expect(part().ariaPressed).toBe('false')
  expect(rows()).toBe(40)
})

test('a name shows what it means to whoever rests on it, until the pointer or the keys leave', async () => {
  const use = { name: 'new', line: 30, endLine: 30, column: 'line 30 is '.length }
  const binding = { local: 'new', imported: 'sum', specifier: './lib' }
  const snapshot = {
    ...snapshotOf(
      { ...Object.fromEntries(files.map(({ path, after }) => [path, after!])), 'lib.ts': lines(20) },
      {
        'a.ts': entry({ imports: ['./lib'], bindings: [binding], references: [use] }),
        'lib.ts': entry({ symbols: [{ name: 'sum', line: 9, endLine: 10 }] }),
      },
    ),
    root: '/shop',
  }
  render(<ReviewWorkbench snapshot={snapshot} workspace={workspaceOf(snapshot, files)} />)
  act(() => openChanges('a.ts'))
  const name = within(await code('a.ts')).getByLabelText('new · lib.ts:L9')
  const card = () => screen.queryByRole('dialog', { name: 'new · lib.ts:L9' })
  fireEvent.pointerEnter(name)
  // The card waits a moment before it opens, so a pointer that merely passes over the name shows
  // nothing.
  expect(card()).toBeNull()
  await waitFor(() => expect(card()).not.toBeNull())
  fireEvent.pointerLeave(name)
  // Moving from the name onto the card has to keep it open, or nobody could reach what is in it.
  fireEvent.pointerEnter(card()!)
  // Real time passes here, so that a card about to close would have the chance to do so before the
  // check.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(card()).not.toBeNull()
  fireEvent.pointerLeave(card()!)
  await waitFor(() => expect(card()).toBeNull())
  // The same key opens the card and then closes it, with no pointer involved.
  for (const isShown of [true, false]) {
    fireEvent.keyDown(name, { key: 'Enter' })
    await waitFor(() => expect(card() !== null).toBe(isShown))
  }
})

test('a review begins, is followed and ends by the same button', async () => {
  // Stays unanswered for good, so the review is still running when the button is pressed again.
  const answer = vi.fn(() => new Promise(() => {}))
  Object.assign(window, { aiModelApi: { read: answer } })
  render(<ReviewWorkbench {...projectOf(files)} />)
  // Switched off first, so that the true below can come from nothing but the button.
  useReviewView.setState({ isFollowing: false })
  // Which of the two labels is shown depends on earlier progress, and either begins the review.
  await press(/^(AI review changes|Continue AI review)$/)
  expect(useReviewView.getState().isFollowing).toBe(true)
  expect(useLiveReview.getState().running).toBe(true)
  await press('Stop review')
  // The press asks the review to stop; the request still under way has not come back.
  expect(useLiveReview.getState().stopping).toBe(true)
})
