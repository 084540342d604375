// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { JsonObject } from '../../base/record'
import { i18nReady } from '../../platform/texts-ready'
import { A2AConfiguration } from './a2a-configuration'

/** Agents by the address of their card. Answers wait until they are let go. */
const agents = vi.hoisted(() => ({ answer: new Map<string, () => void>() }))
vi.mock('./load-agent-card', () => ({
  loadAgentCard: ({ host }: URL) =>
    new Promise((resolve) => {
      const card = { name: `Agent of ${host}`, skills: [], signatures: [{}] }
      agents.answer.set(host, () => resolve(card))
    }),
}))
vi.mock('./verify-agent-card', () => ({
  verifyAgentCardSignature: async () => ({ kid: 'ours', algorithm: 'ES256' }),
}))

let config: JsonObject = {}
function Operation() {
  const [current, setCurrent] = useState<JsonObject>({ agentCardUrl: 'https://one.test/card' })
  config = current
  return <A2AConfiguration config={current} onChange={setCurrent} onExample={() => {}} />
}
const user = userEvent.setup()
const press = (name: string) => user.click(screen.getByRole('button', { name }))
const load = async (host: string) => {
  await press('Fetch public Agent Card')
  agents.answer.get(host)!()
  await screen.findByRole('heading', { name: `Agent of ${host}` })
}

beforeEach(async () => {
  await i18nReady
  render(<Operation />)
})
afterEach(cleanup)

test('what an agent says counts for its own address only, and is verified for that one card', async () => {
  await load('one.test')
  await press('Save card in specification')
  expect(config.agentCard).toMatchObject({ name: 'Agent of one.test' })
  fireEvent.change(screen.getByLabelText('Trusted public JWKS'), { target: { value: '{"keys":[]}' } })
  await press('Verify JWS signature')
  await screen.findByText('Signature verified · ES256 · ours')
  // The same address may have another card by now.
  await load('one.test')
  expect(screen.getByRole('status').textContent).toBe('Signed · not verified')

  // The address changes while the card of the first is on its way.
  await press('Fetch public Agent Card')
  const address = screen.getByLabelText('Agent Card URL')
  fireEvent.change(address, { target: { value: 'https://two.test/card' } })
  agents.answer.get('one.test')!()
  expect(screen.queryByRole('heading', { name: /^Agent of/ })).toBeNull()
  await load('two.test')
  expect(screen.queryByText('Agent of one.test')).toBeNull()
  await press('Save card in specification')
  await waitFor(() => expect(config.agentCard).toMatchObject({ name: 'Agent of two.test' }))
})
