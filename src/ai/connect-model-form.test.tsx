// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../platform/texts-ready'
import { appToaster } from '../ui-kit/app-toaster'
import { takeBackend, useAiBackend } from './ai-backend'
import { ConnectModelForm } from './connect-model-form'

afterEach(cleanup)

// One form goes through a refusal, a connection, a failed and a successful disconnect, and an
// unmount. The counts of onDone add up from step to step, so the order matters.
test('a model is connected with what was typed; who closes the form calls off the one that is on its way', async () => {
  await i18nReady
  const user = userEvent.setup()
  const backend = { kind: 'own', address: 'https://ai.test/v1', model: 'm', hasKey: true } as const
  // Refuses by default; answers queued with the Once variants below replace that for a single
  // call.
  const connect = vi.fn(
    async (_: { requestId: string }): Promise<object> => ({ success: false, error: 'Wrong key.' }),
  )
  const cancel = vi.fn(async () => {})
  vi.stubGlobal('aiModelApi', { connect })
  vi.stubGlobal('aiChatApi', { cancel })
  takeBackend({ kind: 'none' })
  const onDone = vi.fn()
  const { unmount } = render(<ConnectModelForm onDone={onDone} />)
  // findByRole waits for the button, so a press may be asked for before the form has rendered it.
  const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
  await user.type(screen.getByLabelText('Address'), 'ai.test')
  await user.type(screen.getByLabelText('Model'), 'm')
  await press('Connect')
  await screen.findByText('Wrong key.')
  await user.type(screen.getByLabelText('Key'), 'a-key')
  expect(screen.queryByText('Wrong key.')).toBeNull()
  connect.mockResolvedValueOnce({ success: true, backend })
  await press('Connect')
  await press('Close')
  expect([useAiBackend.getState().backend, onDone.mock.calls.length]).toEqual([backend, 1])
  // toMatchObject passes over properties that are not named, such as requestId. It would pass over
  // a key in the first request too, hence the separate check below.
  expect(connect.mock.calls.map(([ask]) => ask)).toMatchObject([
    { address: 'ai.test', model: 'm' },
    { address: 'ai.test', model: 'm', key: 'a-key' },
  ])
  expect(connect.mock.calls[0]![0], 'no key keeps the one that is stored').not.toHaveProperty('key')

  const disconnect = vi.fn(async (): Promise<object> => ({ success: false, error: 'The disk is full.' }))
  // This replaces the whole stubbed object, so connect has to be handed over again.
  vi.stubGlobal('aiModelApi', { connect, disconnect })
  const notices = vi.spyOn(appToaster, 'create')
  await user.type(screen.getByLabelText('Model'), '1')
  await press('Disconnect')
  // A failed disconnect is told through the toaster, and onDone keeps its one call from before.
  await vi.waitFor(() => expect(notices.mock.lastCall?.[0].title).toBe('The disk is full.'))
  expect(onDone).toHaveBeenCalledOnce()
  // Now the backend comes from the answer, and onDone is called a second time.
  disconnect.mockResolvedValueOnce({ success: true, backend: { kind: 'none' } })
  await press('Disconnect')
  expect([useAiBackend.getState().backend, onDone.mock.calls.length]).toEqual([{ kind: 'none' }, 2])

  await user.type(screen.getByLabelText('Model'), '2')
  // A promise that never settles keeps the request on its way while the form is unmounted.
  connect.mockReturnValueOnce(new Promise(() => {}))
  await press('Connect')
  unmount()
  // The id must be that of the pending request. Exactly one call also shows that the two answered
  // requests were not called off.
  expect(cancel).toHaveBeenCalledExactlyOnceWith(connect.mock.lastCall![0].requestId)
})
