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
// Each request stores its own way to be answered under the host, so a test decides when a card
// arrives and can change the page before that. A second request to the same host replaces the
// stored answer of the first.
vi.mock('./load-agent-card', () => ({
  loadAgentCard: ({ host }: URL) =>
    new Promise((resolve) => {
      const one = { protocolBinding: 'JSONRPC', protocolVersion: '1.0', url: `https://${host}/rpc` }
      const supportedInterfaces = [one, { ...one, protocolBinding: 'GRPC', url: `https://${host}/grpc` }]
      const card = { name: `Agent of ${host}`, skills: [], signatures: [{}], supportedInterfaces }
      agents.answer.set(host, () => resolve(card))
    }),
}))
// Every signature passes here, so the tests see only what the page does with an outcome, not the
// cryptography.
vi.mock('./verify-agent-card', () => ({
  verifyAgentCardSignature: async () => ({ kid: 'ours', algorithm: 'ES256' }),
}))

/**
 * Set at each render of `Operation`, so that a test can read what the last change made of the
 * configuration.
 */
let config: JsonObject = {}
const onExample = vi.fn()
/**
 * Stands in for the owner of the configuration and feeds each change back as the new `config`. It
 * starts with a saved card whose name differs from that of any fetched one.
 */
function Operation() {
  const [current, setCurrent] = useState<JsonObject>({
    agentCardUrl: 'https://one.test/card',
    agentCard: { name: 'Agent of yesterday' },
  })
  config = current
  return <A2AConfiguration config={current} onChange={setCurrent} onExample={onExample} />
}
const user = userEvent.setup()
const press = (name: string) => user.click(screen.getByRole('button', { name }))
/**
 * The press has to come first, as it is what stores the answer for the host. Waiting for the
 * heading makes sure that the card is shown before the test goes on.
 */
const load = async (host: string) => {
  await press('Fetch public Agent Card')
  agents.answer.get(host)!()
  await screen.findByRole('heading', { name: `Agent of ${host}` })
}

// Texts must be ready before rendering, since the tests find buttons and fields by their labels.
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
  // Fetching takes the old card off the page first, so the signature part is mounted anew and the
  // earlier outcome is gone.
  expect(screen.getByRole('status').textContent).toBe('Signed · not verified')

  // The address changes while the card of the first is on its way.
  await press('Fetch public Agent Card')
  const address = screen.getByLabelText('Agent Card URL')
  fireEvent.change(address, { target: { value: 'https://two.test/card' } })
  // The part that asked for this card was unmounted with its address and its request aborted, so
  // the late answer must leave no heading.
  agents.answer.get('one.test')!()
  expect(screen.queryByRole('heading', { name: /^Agent of/ })).toBeNull()
  await load('two.test')
  expect(screen.queryByText('Agent of one.test')).toBeNull()
  await press('Save card in specification')
  await waitFor(() => expect(config.agentCard).toMatchObject({ name: 'Agent of two.test' }))
})

test('the way to speak with an agent changes as a whole, and nothing beside it', async () => {
  const choose = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  await load('one.test')
  await press('Save card in specification')
  await press('Use interface GRPC')
  const chosen = { version: '1.0', binding: 'GRPC', endpoint: 'https://one.test/grpc', method: 'SendMessage' }
  const kept = { agentCardUrl: 'https://one.test/card', agentCard: { name: 'Agent of one.test' } }
  expect(config).toMatchObject({ ...kept, ...chosen })
  // Choosing a method other than the first shows that a change of version resets it: `GetTask`
  // becomes `message/send`, and going back gives `SendMessage`, not `GetTask`.
  choose('Method', 'GetTask')
  choose('Version', '0.3')
  // `GRPC` isn't offered for 0.3, so the binding has to fall back along with the version.
  expect(config).toMatchObject({ ...kept, version: '0.3', binding: 'JSONRPC', method: 'message/send' })
  choose('Version', '1.0')
  expect(config).toMatchObject({ version: '1.0', method: 'SendMessage' })

  // What was typed is replaced only when its user says so.
  await press('Generate request body')
  await press('Cancel')
  await press('Generate request body')
  // Neither a cancelled preview nor an open one may hand over a body.
  expect(onExample).not.toHaveBeenCalled()
  await press('Replace request body')
  expect(onExample).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('SendMessage'))
})
