// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { holdEdit } from '../../base/held-edits'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { useDocumentStore } from '../use-document-store'
import { changeText, goBack, tryToChange } from './edit-document'

// The real functions still run; their calls are merely recorded.
vi.mock('../../ui-kit/app-toaster', { spy: true })

const text = 'paths:\n  /pets: # ours\n    get: {summary: List}\n'
const current = () => useDocumentStore.getState().documents[0]!.value

beforeEach(() => {
  const shop = { id: 'shop', value: text, name: '', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
})

test('an edit begins with what is still being typed, and tells when it fails', () => {
  const typed = text.replace('List', 'Typed')
  // Stands for a field whose input hasn't reached the document yet. It lets go of itself before it
  // writes, and has to run before the change reads the text, or `Typed` would be missing below.
  const release = holdEdit(() => {
    release()
    useDocumentStore.getState().update('shop', typed)
  })
  expect(tryToChange('shop', 'test', (document) => ({ ...document, tags: [{ name: 'a' }] }))).toBe(true)
  // Only the tags are added: the comment and the inline braces stay as they were.
  expect(current()).toBe(`${typed}tags:\n  - name: a\n`)

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A text that can't be parsed can't be changed: it stays as it is, and the user is told once.
  useDocumentStore.getState().update('shop', 'paths: {')
  expect(tryToChange('shop', 'test', (document) => document)).toBe(false)
  expect(current()).toBe('paths: {')
  expect(showErrorToast).toHaveBeenCalledOnce()
})

test('what was typed in a field and given up there does not come back', () => {
  const write = (text: string, field?: string) => changeText('shop', () => text, field)
  write('ab')
  // The three writes share a field, and the last restores the `ab` from before them. Nothing
  // remains to undo there, so one undo leads back to the first text, and redo gives `ab`, not
  // `abc`.
  for (const typed of ['abc', 'abcd', 'ab']) write(typed, 'name')
  goBack('shop', 'undo')
  expect(current()).toBe(text)
  goBack('shop', 'redo')
  expect(current()).toBe('ab')
})
