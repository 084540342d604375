// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { AiBackend } from '../bridge/services/ai'
import { modelConnected, takeBackend, useAiBackend } from './ai-backend'
import { smallModels } from './model-limits'

test('who needs a model waits until its user has connected one, or has closed the dialog', async () => {
  // The first read fails and the later ones find no model. modelConnected swallows the failure, so
  // both turns of the loop end up at the dialog.
  const read = vi
    .fn()
    .mockRejectedValueOnce(new Error('It is locked.'))
    .mockResolvedValue({ success: true, backend: { kind: 'none' } satisfies AiBackend })
  vi.stubGlobal('aiModelApi', { read })
  takeBackend({ kind: 'none' })
  const answers = vi.fn()
  for (const isLocked of [true, false]) {
    const answer = modelConnected()
    // The dialog opens only after the read. Closing it earlier would be undone by the opening, and
    // the answer would never come.
    await vi.waitFor(() => expect(useAiBackend.getState().isConnecting, `${isLocked}`).toBe(true))
    useAiBackend.setState({ isConnecting: false })
    answers(await answer)
  }
  const asked = [modelConnected(), modelConnected()]
  await vi.waitFor(() => expect(useAiBackend.getState().isConnecting).toBe(true))
  smallModels.add('https://ai.example m')
  // Both askers ignore this change while isConnecting is true; they answer at the close below.
  takeBackend({ kind: 'own', address: 'https://ai.example', model: 'm', hasKey: true })
  expect(smallModels.size, 'this one may take what the last one refused').toBe(0)
  useAiBackend.setState({ isConnecting: false })
  expect([answers.mock.calls, await Promise.all(asked)]).toEqual([
    [[false], [false]],
    [true, true],
  ])
  expect(await modelConnected()).toBe(true)
  // Two reads from the loop and one for each of the two askers; the last call already has a model
  // and reads nothing.
  expect(read).toHaveBeenCalledTimes(4)
})
