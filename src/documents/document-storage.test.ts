// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { writeEverything } from '../platform/last-writes'
import './document-storage'

/**
 * Hoisted because the mock factory below hands this object out while document-storage is being
 * imported, before ordinary constants of this module exist.
 */
const drafts = vi.hoisted(() => ({ flush: vi.fn(async () => false), leave: vi.fn() }))
vi.mock('./document-drafts', () => ({ createDocumentDrafts: () => drafts }))

test('the program does not quit over a text that could not be written, and a page that goes waits for nothing', async () => {
  await expect(writeEverything('quit')).rejects.toThrow('could not be saved. Free storage space')
  // Resolves although flush still answers false: a failed write only holds up quitting.
  await writeEverything('hidden')
  drafts.flush.mockResolvedValue(true)
  await writeEverything('quit')
  // Two quits and one hidden page make three flushes.
  expect([drafts.flush.mock.calls.length, drafts.leave.mock.calls.length]).toEqual([3, 0])
  await writeEverything('left')
  expect([drafts.flush.mock.calls.length, drafts.leave.mock.calls.length]).toEqual([3, 1])
})
