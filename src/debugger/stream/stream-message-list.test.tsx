// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { StreamEvent } from '../session/model/stream-event'
import { StreamMessageList } from './stream-message-list'

vi.mock('../../editor', () => ({ LazyCodeEditor: ({ value }: { value: string }) => <pre>{value}</pre> }))
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
beforeEach(() => i18nReady)
afterEach(cleanup)

test('an event that is being read stays, also when newer ones have taken its place in the list', async () => {
  const events = ['one', 'two', 'three'].map(
    (data, seq): StreamEvent => ({ id: data, kind: 'text', direction: 'in', at: seq, data }) as StreamEvent,
  )
  const { rerender } = render(<StreamMessageList messages={events.slice(0, 2)} />)
  await userEvent.click(screen.getByRole('button', { name: /one/ }))
  rerender(<StreamMessageList messages={events.slice(1)} forgotten={1} />)
  expect(screen.queryByRole('button', { name: /one/ })).toBeNull()
  expect(screen.getByRole('article').textContent).toContain('one')
})
