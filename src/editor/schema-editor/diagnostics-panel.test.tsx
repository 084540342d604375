// @vitest-environment jsdom
import { act, fireEvent, render, screen, within } from '@testing-library/react'
import type { ComponentProps } from 'react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { DiagnosticsPanel } from './diagnostics-panel'

/** What the editor has marked, and who wants to know of it. */
const marks = vi.hoisted(() => ({ all: [] as object[], tell: (_: string[]) => {} }))
// Stands in for the whole component with just what the panel touches. A range is simply the pair
// of its two positions, so that it can be compared as an array.
vi.mock('../monaco/monaco', () => ({
  MarkerSeverity: { Error: 8, Warning: 4 },
  Range: { fromPositions: (...positions: number[]) => positions },
  editor: {
    // Hands out a copy, because the panel sorts what it gets in place and would otherwise reorder
    // the marks of the test.
    getModelMarkers: () => [...marks.all],
    onDidChangeMarkers(listener: typeof marks.tell) {
      // Keeps the latest listener, so the test can announce changed markers itself.
      marks.tell = listener
      return { dispose() {} }
    },
  },
}))

type Findings = Pick<ComponentProps<typeof DiagnosticsPanel>, 'instance' | 'findings' | 'canFix'>

/**
 * The column is 3 here and in the findings below, since the panel pairs the two by message, line
 * and column.
 */
const marked = (message: string, startLineNumber: number, severity = 8) => ({
  ...{ message, startLineNumber, startColumn: 3, severity },
})

test('the list under a text leads to each problem in reading order, and mends the one that is pressed', async () => {
  await i18nReady
  const instance = {
    // A position is the offset itself, which keeps the expected ranges readable.
    getModel: () => ({ uri: 'shop.yaml', getPositionAt: (offset: number) => offset }),
    ...{ setPosition: vi.fn(), revealLineInCenter: vi.fn(), focus: vi.fn() },
    ...{ pushUndoStop: vi.fn(), executeEdits: vi.fn() },
  }
  // The line doubles as the offset of the edit. Without content there are no edits, and the button
  // for the fix has to be disabled.
  const finding = (message: string, line: number, content?: string) => ({
    ...{ message, line, column: 3, severity: 'error' },
    edits: content === undefined ? undefined : [{ offset: line, length: 2, content }],
  })
  const findings = [
    finding('No title.', 2, 'title'),
    finding('Odd.', 5),
    finding('No version.', 9, 'version'),
  ]
  // Not in reading order: the rows below are 2, 5 and 9 only if the panel sorts them.
  marks.all = [marked('No version.', 9), marked('No title.', 2), marked('Odd.', 5, 4)]
  const panel = (canFix: boolean) => (
    <DiagnosticsPanel
      {...({ instance, findings, canFix } as object as Findings)}
      mode="yaml"
      status="Checked"
    />
  )
  const { rerender } = render(panel(true))
  const summary = () => screen.getByRole('status').textContent
  expect(summary()).toBe('Errors (2)Warnings (1)')
  const toggle = screen.getByRole('button', { name: 'Toggle diagnostics' })
  fireEvent.click(toggle)
  const row = (index: number) => within(screen.getAllByRole('listitem')[index]!)
  row(1).getByText('Odd.')
  expect(row(1).getByText<HTMLButtonElement>('Fix').disabled).toBe(true)
  fireEvent.click(row(2).getByText('No version.'))
  expect(instance.setPosition).toHaveBeenLastCalledWith({ lineNumber: 9, column: 3 })
  fireEvent.click(row(0).getByText('Locate'))
  expect(instance.revealLineInCenter).toHaveBeenLastCalledWith(2)
  fireEvent.click(row(2).getByText('Fix'))
  // The second argument holds the edits. Offset 9 and length 2 make the range from 9 to 11.
  expect(instance.executeEdits.mock.lastCall![1]).toEqual([{ range: [9, 11], text: 'version' }])
  // Somebody types: what was found may stand elsewhere by now.
  rerender(panel(false))
  expect(row(0).getByText<HTMLButtonElement>('Fix').disabled).toBe(true)

  // Locate and Fix have focused the editor already; from here on only the Escape key counts.
  instance.focus.mockClear()
  fireEvent.keyDown(row(0).getByText('Locate'), { key: 'Escape' })
  expect(screen.queryByRole('listitem')).toBeNull()
  expect(instance.focus).toHaveBeenCalledOnce()
  marks.all = []
  // The marks are gone, but the news is about another text, so the panel must not read them again
  // yet.
  act(() => marks.tell(['other.yaml']))
  expect(summary()).toBe('Errors (2)Warnings (1)')
  act(() => marks.tell(['shop.yaml']))
  expect(summary()).toBe('No issues')
})
