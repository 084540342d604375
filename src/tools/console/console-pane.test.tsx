// @vitest-environment jsdom
import { act, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { consoleEntriesFromScript } from './console-entry'
import { ConsolePane } from './console-pane'
import { useConsoleStore } from './console-store'

// jsdom does no layout and would report a height of 0.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)

test('the console goes on under its reader, is cleared for good, and has all that came behind its back', async () => {
  await i18nReady
  // Just the timers that the store's delay needs; all others stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const print = (...messages: string[]) =>
    act(async () => {
      const output = messages.map((message) => ({ level: 'log', messages: [message] }))
      useConsoleStore.getState().enqueue(consoleEntriesFromScript(output, { method: 'get', path: '/pets' }))
      // Longer than the 32 ms for which the store gathers output, so the batch has arrived.
      await vi.advanceTimersByTimeAsync(40)
    })
  const pane = (visible: boolean) => (
    <KeepAlive visible={visible}>
      <ConsolePane />
    </KeepAlive>
  )
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
  const { rerender } = render(pane(true))
  // The second message has over 2,000 characters on some 200 lines, enough on both counts to be
  // folded.
  await print('first', `long\n${'more of it\n'.repeat(200)}`)
  press('Show more')
  await print('third', 'fourth')
  // The oldest make way.
  act(() => useConsoleStore.setState(({ entries }) => ({ entries: entries.slice(1) })))
  // The long entry has moved up a place and is still open: the open state goes with the entry's
  // id, not with its index.
  expect(screen.getByRole('button', { name: 'Show less' }).closest('li')!.textContent).toContain('long')
  expect(screen.getAllByText('GET /pets')).toHaveLength(3)

  press('Clear console')
  screen.getByText('No console output yet')
  await print('fifth')
  expect(screen.getAllByRole('listitem').map((line) => line.querySelector('pre')!.textContent)).toEqual([
    'fifth',
  ])

  press('Clear console')
  screen.getByText('No console output yet')

  rerender(pane(false))
  await print('sixth')
  // A hidden pane keeps the entries it had, although the store already holds the new one; it
  // catches up when it is shown again.
  expect(screen.queryByText('sixth')).toBeNull()
  rerender(pane(true))
  screen.getByText('sixth')
  vi.useRealTimers()
})
