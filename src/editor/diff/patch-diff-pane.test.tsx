// @vitest-environment jsdom
import { render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { DiffCodeEditorProps } from './diff-code-editor'
import { PatchDiffPane } from './patch-diff-pane'

vi.mock('./diff-code-editor', () => ({
  // An output element has the role status by itself, so the test can find the props by that role
  // and read them back as JSON.
  DiffCodeEditor: (texts: DiffCodeEditorProps) => <output>{JSON.stringify(texts)}</output>,
}))

test('of a JSON document only what says something else is a change', async () => {
  await i18nReady
  const compare = (base: string, result: string) => {
    const pane = (
      <PatchDiffPane summary="" base={base} result={result} onRevert={() => {}} onClose={() => {}} />
    )
    const { unmount } = render(pane)
    const { original, modified, language } = JSON.parse(screen.getAllByRole('status').at(-1)!.textContent)
    unmount()
    return [original, modified, language]
  }
  const laidOut = '{\n  "a": 1\n}'
  // The two differ in nothing but spaces and line breaks, so both come out alike, without the
  // final line break.
  expect(compare('{"a":1}', '{\n    "a": 1}\n')).toEqual([laidOut, laidOut, 'json'])
  // One side is no JSON, so neither is laid out: even the valid object stays on its one line, and
  // both count as YAML.
  expect(compare('a:   1', '{"a": 1}')).toEqual(['a:   1', '{"a": 1}', 'yaml'])
})
