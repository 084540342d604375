// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import '../locales/i18n'
import { NewRequestMenu } from './new-request-menu'
import { methodColors, protocolColors } from './protocol-colors'

// Unmounts what a test has rendered, so the next one cannot find its elements. Testing Library
// does this by itself only where afterEach is a global.
afterEach(cleanup)

test('the menu offers every protocol, also to the keyboard', async () => {
  const onNew = vi.fn()
  const user = userEvent.setup()
  render(<NewRequestMenu onNew={onNew} />)
  await user.click(screen.getByRole('button', { name: 'New quick request' }))
  const items = await screen.findAllByRole('menuitem')
  // The order counts as well as the names: a protocol added to PROTOCOLS, or moved there, has to
  // be changed here too.
  expect(items.map((item) => item.textContent)).toEqual([
    'HTTP',
    'SSE',
    'WEBSOCKET',
    'GRAPHQL',
    'GRPC',
    'MCP',
    'A2A',
  ])
  // Both GRAPHQL and GRPC begin with "g", and the first in the menu's order gets the focus. The
  // callback receives the lower-case protocol, not the label.
  await user.keyboard('g{Enter}')
  expect(onNew.mock.calls).toEqual([['graphql']])
})

test('names that nobody planned for get neutral colours', () => {
  expect(methodColors('GET')).toEqual(methodColors('get'))
  const neutral = { color: 'var(--color-text-secondary)', soft: 'var(--color-surface-subtle)' }
  // Every plain object inherits "constructor", so a bare lookup in a colour table would find a
  // function there instead of falling back to the neutral pair.
  expect([methodColors('options'), methodColors('constructor'), protocolColors('soap')]).toEqual([
    neutral,
    neutral,
    neutral,
  ])
})
