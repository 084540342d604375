// @vitest-environment jsdom
import { act, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { CardSignature } from './card-signature'

/**
 * Collects the open verifications in the order they were started, so each can be answered late. It
 * is hoisted because `vi.mock` moves above the other code of the module.
 */
const answers = vi.hoisted(() => [] as ((result: object) => void)[])
vi.mock('./verify-agent-card', () => ({
  verifyAgentCardSignature: () => new Promise((done) => answers.push(done)),
}))

test('a card is verified with the keys that stand there, whatever is said late of others', async () => {
  await i18nReady
  const card = { signatures: [{}] }
  const signature = (keys: string) => (
    <CardSignature card={card} canVerify trustedKeys={keys} onTrustedKeys={() => {}} />
  )
  const { rerender } = render(signature('old'))
  const verify = () => fireEvent.click(screen.getByRole('button', { hidden: true }))
  const status = () => screen.getByRole('status').textContent
  verify()
  rerender(signature('new'))
  // Taken after the keys changed and before the first answer, which belongs to the old keys and
  // must therefore leave this text as it is.
  const before = status()
  await act(async () => answers[0]!({ algorithm: 'ES256', kid: 'old' }))
  expect(status()).toBe(before)
  verify()
  // The second verification ran with the new keys, so its answer does count.
  await act(async () => answers[1]!({ algorithm: 'ES256', kid: 'new' }))
  expect(status()).toMatch(/ES256 · new$/)
})
