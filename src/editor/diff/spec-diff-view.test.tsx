// @vitest-environment jsdom
import { act, fireEvent, render, screen } from '@testing-library/react'
import { useEffect } from 'react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { DiffCodeEditorProps } from './diff-code-editor'
import { SpecDiffView } from './spec-diff-view'

const goToDiff = vi.fn()
vi.mock('./diff-code-editor', () => ({
  DiffCodeEditor({ original, modified, options, onMount }: DiffCodeEditorProps) {
    // The buttons for the changes stay disabled until onMount has handed over an instance;
    // goToDiff is all they need of it.
    useEffect(() => onMount?.({ goToDiff } as never), [onMount])
    return <pre>{`${original} → ${modified}${options?.renderSideBySide ? ' beside' : ''}`}</pre>
  },
}))

test('a comparison follows what is typed once the keys rest, and leads from change to change', async () => {
  await i18nReady
  // Just these two are replaced, as the pause is built on them; everything else runs on real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const shown = () => document.querySelector('pre')?.textContent
  const { rerender } = render(<SpecDiffView original="a" modified="b" />)
  expect(shown()).toBe('a → b')
  // The second text arrives after 100 ms and starts the pause of 180 ms anew, so at 200 ms in all
  // the old comparison still stands. It changes in the next step, 200 ms after the last key, and
  // "bc" is never shown.
  for (const typed of ['bc', 'bcd']) {
    rerender(<SpecDiffView original="a" modified={typed} />)
    act(() => void vi.advanceTimersByTime(100))
    expect(shown()).toBe('a → b')
  }
  act(() => void vi.advanceTimersByTime(100))
  expect(shown()).toBe('a → bcd')
  vi.useRealTimers()

  const side = screen.getByText('Side by side')
  fireEvent.click(side)
  expect(shown()).toBe('a → bcd beside')
  fireEvent.click(side)
  expect(shown()).toBe('a → bcd')
  fireEvent.click(screen.getByLabelText('Next change'))
  fireEvent.click(screen.getByLabelText('Previous change'))
  expect(goToDiff.mock.calls).toEqual([['next'], ['previous']])
  rerender(<SpecDiffView original="a" modified="a" />)
  // Equal texts need no pause: the message takes the editor's place in the same render.
  expect(shown()).toBeUndefined()
})
