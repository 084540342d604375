// @vitest-environment jsdom
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { type RunHostRequest, useRunHostChooser } from './run-host-chooser'
import { RunHostDialog } from './run-host-dialog'

Element.prototype.scrollIntoView = () => {}

test('each run goes where its user says for that one, and none where nobody has said so', async () => {
  await i18nReady
  const user = userEvent.setup()
  const ask = (request: Partial<RunHostRequest>) => {
    let answer: Promise<string | null> | undefined
    act(() => {
      answer = useRunHostChooser.getState().choose({ options: [], initialUrl: '', ...request })
    })
    return { answer }
  }
  const address = () => screen.findByLabelText<HTMLInputElement>('Base URL for this run')
  const run = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Run tests' })
  const isClosed = () => waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  const { unmount } = render(<RunHostDialog />)

  const first = ask({ initialUrl: 'https://a.test' })
  await user.type(await address(), '/typed')
  // Another conversation asks meanwhile.
  const options = [{ id: 'live', name: 'Production', url: 'https://live.test' }]
  const second = ask({ options })
  expect(await first.answer).toBeNull()
  expect((await address()).value).toBe('')
  expect(run().disabled).toBe(true)
  await user.click(screen.getByRole('button', { name: /Choose a server/ }))
  await user.click(await screen.findByRole('menuitemradio', { name: /Production/ }))
  await screen.findByText(/^This is production/)
  // The password would stand in every report.
  fireEvent.change(await address(), { target: { value: 'https://ann:abc@b.test' } })
  expect(run().disabled).toBe(true)
  await user.clear(await address())
  await user.type(await address(), ' https://b.test/v1/ ')
  expect(screen.queryByText(/^This is production/)).toBeNull()
  await user.keyboard('{Enter}')
  expect(await second.answer).toBe('https://b.test/v1')
  await isClosed()

  const third = ask({ initialUrl: 'https://a.test' })
  await address()
  await user.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(await third.answer).toBeNull()
  await isClosed()
  const last = ask({ initialUrl: 'https://a.test' })
  unmount()
  expect(await last.answer).toBeNull()
})
