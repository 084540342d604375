// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { flushEdits } from '../../base/held-edits'
import { i18nReady } from '../../platform/texts-ready'
import { NewApiDialog, openNewApiDialog } from '../new-api-dialog'
import { useDocumentStore } from '../use-document-store'
import { ServersDialog } from './servers-dialog'

const user = userEvent.setup()
const text = () => useDocumentStore.getState().documents.at(-1)!.value

beforeEach(async () => {
  await i18nReady
  const value = `openapi: 3.1.0\nservers:\n  - url: https://a.test\n    x-own: kept\npaths: {}\n`
  const document = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [document], activeId: 'shop', ready: true })
})
afterEach(cleanup)

test('servers are added, changed and deleted, each alone', async () => {
  render(<ServersDialog documentId="shop" onClose={() => {}} />)
  const urls = () => screen.getAllByLabelText<HTMLInputElement>('Base URL')
  const type = (field: HTMLElement, value: string) => {
    fireEvent.change(field, { target: { value } })
    fireEvent.blur(field)
  }
  await waitFor(() => expect(urls()).toHaveLength(2))
  type(urls()[1]!, ' https://b.test ')
  await waitFor(() => expect(urls()).toHaveLength(3))
  type(screen.getAllByLabelText('Description')[1]!, 'Staging')
  type(urls()[0]!, 'https://c.test')
  // An address that is only half gone is none to take over.
  type(urls()[1]!, '')
  expect(text()).toContain(
    'servers:\n  - url: https://c.test\n    x-own: kept\n  - url: https://b.test\n    description: Staging\n',
  )
  await user.click(await screen.findByRole('button', { name: 'Delete https://c.test' }))
  await waitFor(() => expect(urls()).toHaveLength(2))
  expect(text()).not.toContain('c.test')
  expect(text()).toContain('b.test')
})

test('a new API has the name that was typed, and who was about to test stays there', async () => {
  let path = ''
  const Place = () => {
    path = useLocation().pathname
    return null
  }
  for (const place of ['/docs', '/test']) {
    render(
      <MemoryRouter initialEntries={[place]}>
        <NewApiDialog />
        <Place />
      </MemoryRouter>,
    )
    act(openNewApiDialog)
    fireEvent.click(await screen.findByText('Cancel'))
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    act(openNewApiDialog)
    const field = await screen.findByRole('textbox')
    await user.clear(field)
    await user.type(field, `Pets{Enter}`)
    await waitFor(() => expect(text()).toMatch(/title: Pets/))
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    act(flushEdits)
    expect(path).toBe(place === '/test' ? '/test' : '/spec')
    cleanup()
  }
  expect(useDocumentStore.getState().documents).toHaveLength(3)
})
