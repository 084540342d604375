// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CodeEditorProps } from '../../editor'
import '../../locales/i18n'
import type { MessageGroup } from '../model/message-group'
import { MessageBodies } from './message-bodies'

/** Each editor comes when the test says so. */
let arrive = () => {}
vi.mock('../../editor', () => ({
  LazyCodeEditor({ onMount }: CodeEditorProps) {
    const mount = (field: HTMLTextAreaElement | null) => {
      if (field) arrive = () => onMount?.(field as never)
    }
    return <textarea aria-label="text" ref={mount} />
  },
}))

beforeEach(() => {
  Element.prototype.scrollIntoView = () => {}
})
afterEach(cleanup)

function Messages() {
  const [messages, setMessages] = useState<MessageGroup[]>([])
  const [selected, select] = useState('')
  return <MessageBodies {...{ messages, selected }} onSelect={select} onChange={setMessages} />
}

test('whoever has named a message goes on with its text, unless he names the next before its editor is there', async () => {
  render(<Messages />)
  const user = userEvent.setup()
  const focused = () => document.activeElement?.getAttribute('aria-label')
  const add = () => user.click(screen.getByRole('button', { name: 'Add message' }))
  await add()
  await user.keyboard('{Enter}')
  await add()
  act(arrive)
  expect(focused()).toBe('Add message')
  await user.keyboard('Ping{Enter}')
  act(arrive)
  expect(focused()).toBe('text')
  expect(screen.getByRole('button', { name: 'Ping' })).toBeDefined()
})
