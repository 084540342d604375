// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { AccountMenu } from './account-menu'

afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

test('an account tells what is left of each kind, is read again when asked, and says why its user is still there', async () => {
  const resetsAt = '2026-01-01T00:00:00Z'
  const account = (chat: number) => ({
    user: { displayName: 'Ann', email: 'ann@a.test' },
    credits: { name: 'Free', remaining: 1, allowance: 9, resetsAt },
    tasks: {
      name: 'Team',
      chat: { remaining: chat, allowance: 20 },
      review: { remaining: 3, allowance: 5 },
      resetsAt,
    },
  })
  const summary = vi.fn(async () => ({ success: true, account: account(7) }))
  const signOut = vi.fn(async () => ({ success: false, error: 'It does not answer.' }))
  vi.stubGlobal('accountApi', { summary, signOut })
  render(<AccountMenu withoutService="none" />)
  fireEvent.click(await screen.findByText('Team · 7 AI conversations'))
  await screen.findByText('Conversations · 7 / 20')
  await screen.findByText('Code reviews · 3 / 5')

  summary.mockResolvedValue({ success: true, account: account(6) })
  fireEvent.click(screen.getByText('Refresh credits'))
  await screen.findByText('Conversations · 6 / 20')
  await screen.findByText('Credits are up to date')
  expect(signOut).not.toHaveBeenCalled()

  fireEvent.click(screen.getByText('Sign out'))
  await screen.findByText('Could not sign out. Please retry.')
  expect(screen.getByText('Conversations · 6 / 20')).toBeTruthy()
})
