// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import type { CredentialWish } from '../../request/model/credentials/credential-home'
import { useVariablesStore } from '../variables/variables-store'
import { CredentialQuestions } from './credential-question'
import { askForCredentials, whileSending } from './credential-questions'

afterEach(cleanup)

test('who is asked reads what would go where and why, and only a clear yes lets it go', async () => {
  const url = 'https://staging.test'
  useVariablesStore.setState({ servers: [{ id: 's', name: 'Staging', url }], variables: [] })
  const onSentHome = vi.fn()
  // With this sender registered, a question that has an origin and no ledBy offers a third button
  // in the middle, to send home.
  whileSending({ documentId: 'shop', onAsked: () => {}, onSentHome })
  render(<CredentialQuestions />)
  const wish: CredentialWish = { documentId: 'shop', name: 'Shop API', origin: url, foreign: [] }
  const foreign = [{ id: 'k', name: 'payKey' }]
  const ask = (more: Partial<CredentialWish>) => {
    const answer = vi.fn()
    act(() => void askForCredentials({ ...wish, ...more }).then(answer))
    return answer
  }
  // Buttons are found by their place in the footer, cancel first and consent last. The text is
  // read before the click, since the click brings up the next question.
  const press = async (place: number) => {
    const { textContent } = screen.getByRole('alertdialog')
    await act(
      async () =>
        void fireEvent.click(screen.getByRole('alertdialog').querySelectorAll('footer button')[place]!),
    )
    return textContent
  }
  // All three wait at once and are shown in this order. The second was led by a redirect, so it
  // has no button to send home and place 1 is the consent.
  const answers = [ask({}), ask({ ledBy: 'redirect', foreign }), ask({ origin: undefined, foreign })]
  const said = [await press(0), await press(1), await press(0)]
  expect(said[0]).toMatch(/Shop API.*staging\.test.*Staging/s)
  expect(said[1]).toMatch(/staging\.test.*payKey/s)
  expect(said[2]).toMatch(/Shop API.*payKey/s)
  expect(answers.map(({ mock }) => mock.calls)).toEqual([[[false]], [[true]], [[false]]])
  expect(onSentHome).not.toHaveBeenCalled()
  // The yes above has made staging.test an allowed origin, so a new question needs another one.
  // Here place 1 sends home, which counts as a no.
  const elsewhere = ask({ origin: 'https://else.test' })
  await press(1)
  await vi.waitFor(() => expect(elsewhere.mock.calls).toEqual([[false]]))
  expect(onSentHome).toHaveBeenCalledOnce()
  const unanswered = ask({ origin: 'https://else.test' })
  // The key press is repeated until the answer is there, as focus may not be in the dialog at the
  // first try.
  await vi.waitFor(() => {
    fireEvent.keyDown(document.activeElement!, { key: 'Escape' })
    expect(unanswered.mock.calls).toEqual([[false]])
  })
  expect(screen.queryByRole('alertdialog')).toBeNull()
})
