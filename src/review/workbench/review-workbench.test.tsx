// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WorkspaceChoice } from '../../bridge/services/quality'
import { i18nReady } from '../../platform/texts-ready'
import type { ReviewFinding } from '../model/findings'
import type { ReviewWorkspace } from '../model/records'
import { change, snapshotOf, workspaceOf } from '../model/test/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { openReviewRecords } from '../progress/review-records'
import { judge } from '../progress/triage'
import { beginAnew, useReviewView } from './review-view'
import { ReviewWorkbench } from './review-workbench'

/**
 * The promise never settles, so a test can see what was asked for, but no new workspace ever
 * arrives from it.
 */
const asked = vi.fn((_: WorkspaceChoice) => new Promise(() => {}))
Object.assign(window, { qualityApi: { reviewWorkspace: asked, onScanProgress: () => () => {} } })

// Colours are computed there.
vi.stubGlobal(
  'Worker',
  class {
    /**
     * Takes listeners and messages and never answers, so the tests run without colours from a
     * worker.
     */
    addEventListener() {}
    postMessage() {}
  },
)
const user = userEvent.setup()
/**
 * Waits for the button to appear, as some of them are drawn only after an earlier press has taken
 * effect.
 */
const press = async (name: string | RegExp) => user.click(await screen.findByRole('button', { name }))
/**
 * The findings differ only in id and title, so a test tells them apart by these alone.
 */
const finding = (id: string, title: string): ReviewFinding => ({
  ...{ id, title, path: 'a.ts', side: 'new', line: 1, priority: 'P1', revision: 'revision-1' },
  ...{ category: 'security', confidence: 'high', evidence: 'e', recommendation: 'r' },
})
const findings = [finding('1', 'Reads too much'), finding('2', 'Never ends')]

/** A project with changes, in which these were found. */
function project(root: string, path = 'a.ts', more: Partial<ReviewWorkspace> = {}) {
  // The root is set before the workspace is built from the snapshot, and the extra fields are
  // spread last, so that a test can override the revision, for example.
  const snapshot = { ...snapshotOf({ [path]: 'a\n' }), root }
  return { snapshot, workspace: { ...workspaceOf(snapshot, [change(path, '', 'a\n')]), ...more } }
}
/**
 * Records a.ts as done with exactly these findings; called without any, it leaves the file done
 * and its list empty.
 */
const found = (...all: ReviewFinding[]) =>
  act(() =>
    useReviewProgressStore
      .getState()
      .update({ 'a.ts': { status: 'done', completed: 1, total: 1, judged: '', findings: all } }),
  )

// The view store outlives a single test, so it is put back to its start. The records of both
// projects are opened before anything is rendered or found.
beforeEach(async () => {
  await i18nReady
  beginAnew()
  for (const root of ['/shop', '/bank']) await openReviewRecords(root)
})
afterEach(cleanup)

test('an agent gets the findings that are ticked, and may still answer when the code has moved on', async () => {
  const { rerender } = render(<ReviewWorkbench {...project('/shop')} />)
  found(...findings)
  act(() => useReviewView.setState({ isPacketOpen: true }))
  await user.click(screen.getByRole('checkbox', { name: /Never ends/ }))
  await press('Copy prompt')
  const copied = await navigator.clipboard.readText()
  expect(copied).toContain('Never ends')
  expect(copied).not.toContain('Reads too much')
  // Twice pressed, the code stays as it is.
  for (const isSame of [false, true]) {
    // The first pass ticks the box and the copied prompt must differ; the second unticks it and
    // the prompt must equal the first copy again.
    await user.click(screen.getByRole('checkbox', { name: /^Allow fixes/ }))
    // The pattern allows for both labels, since the button may still say that it has copied.
    await press(/^Cop(y prompt|ied)/)
    await waitFor(async () => expect((await navigator.clipboard.readText()) === copied).toBe(isSame))
  }

  // The project moves on to revision-2 and its findings are emptied, while the report below still
  // names revision-1 and finding 2, which was in the copied prompt.
  rerender(<ReviewWorkbench {...project('/shop', 'a.ts', { revision: 'revision-2' })} />)
  found()
  await press('Import Agent report')
  const results = [{ id: '2', assessment: 'confirmed', reason: 'It does not.' }]
  const report = { target: { value: JSON.stringify({ revision: 'revision-1', results }) } }
  fireEvent.change(screen.getByRole('textbox', { name: 'Import Agent report' }), report)
  await press('Validate report')
  await screen.findByText('It does not.')
})

test('a new round begins at once only where no finding is open', async () => {
  render(<ReviewWorkbench {...project('/shop')} />)
  found(...findings)
  // Both findings are still open, so this press only brings up a question, which is then
  // cancelled.
  await press('Use current code as baseline')
  expect(asked).not.toHaveBeenCalled()
  await press('Cancel')
  act(() => {
    // Once both are dismissed, no finding is open, and the next press asks for the new round
    // directly.
    for (const { id } of findings) judge(id, 'dismissed')
  })
  await press('Use current code as baseline')
  await waitFor(() => expect(asked).toHaveBeenCalledWith({ scope: 'round', reset: true }))
})

test('another project begins with its own files and its own decisions', async () => {
  const { rerender } = render(<ReviewWorkbench {...project('/shop')} />)
  found(...findings)
  act(() => judge('1', 'dismissed'))
  // The second project has only b.ts, so the selection of a.ts cannot be kept and falls to its
  // first change.
  rerender(<ReviewWorkbench {...project('/bank', 'b.ts')} />)
  found(...findings)
  expect(useReviewView.getState().selected).toBe('b.ts')
  act(() => useReviewView.setState({ isPacketOpen: true }))
  // Finding 1 was dismissed in /shop only; the same id in /bank has to be offered for the packet
  // again.
  expect(screen.getByRole('checkbox', { name: /Reads too much/ })).toBeTruthy()
})
