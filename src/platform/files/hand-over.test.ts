// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { appToaster } from '../../ui-kit/app-toaster'
import { handOver } from './hand-over'

const saved = vi.fn()
// The link's click is replaced, so a call of `saved` means that a download was offered.
beforeEach(() => {
  saved.mockClear()
  URL.createObjectURL = () => 'blob:file'
  URL.revokeObjectURL = () => {}
  HTMLAnchorElement.prototype.click = saved
})

const file = new File(['# Shop'], 'shop.md')

test('who waits for a file is asked at once where it goes', async () => {
  await handOver(async () => file)
  expect(saved).toHaveBeenCalledOnce()
})

test('who types meanwhile is told that it is ready', async () => {
  const create = vi.spyOn(appToaster, 'create').mockReturnValue('')
  await handOver(async () => {
    // `handOver` listens before it calls this function, so the key press counts as having moved
    // on.
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
    return file
  })
  expect(saved).not.toHaveBeenCalled()
  // The file is kept for the toast's button, which saves it without making it again.
  create.mock.lastCall![0].action!.onClick!()
  expect(saved).toHaveBeenCalledOnce()
})
