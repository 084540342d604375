// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { Link, MemoryRouter, Route, Routes, useLocation } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { useDocumentStore } from '../../documents/use-document-store'
import type { WorkspaceDocument } from '../../documents/workspace-document'
import { useReviewProject } from '../../review/project/review-project'
import { useQualityStore } from '../../review/quality-store'
import { StartPage } from './start-page'

// The page gets an empty store that each test fills through setState, and a bootstrapWorkspace
// that loads nothing when the page mounts. vi.mock is hoisted above the imports, so the factory
// has to import zustand itself.
vi.mock('../../documents/use-document-store', async () => {
  const { create } = await import('zustand')
  return { useDocumentStore: create(() => ({})), bootstrapWorkspace: async () => {} }
})
vi.mock('../../platform/account/account-menu', () => ({ AccountMenu: () => null }))

const document = (id: string, path: string | null): WorkspaceDocument => ({
  id,
  name: `API ${id}`,
  path,
  value: '',
  hash: null,
  dirty: false,
  closed: false,
})
/**
 * An output element has the role status, which is how place() finds the current path.
 */
const Place = () => <output>{useLocation().pathname}</output>
const show = () =>
  render(
    <MemoryRouter>
      <StartPage />
      <Place />
    </MemoryRouter>,
  )
/**
 * The page shows a status of its own while it is busy; Place is rendered after it, so the last one
 * is the path.
 */
const place = () => screen.getAllByRole('status').at(-1)!.textContent
/**
 * Title and place run together in the text of an item, as in "API 1/api.yaml". With queryAll an
 * empty list is [] and no error.
 */
const recent = () => screen.queryAllByRole('listitem').map((item) => item.textContent)

beforeEach(() => {
  localStorage.clear()
  useDocumentStore.setState({ documents: [], ready: true, error: null, activeId: null })
})
afterEach(cleanup)

test('recent projects stand before the first five documents', () => {
  // The entry without a time is dropped. The last path has no slash, so its title is the whole
  // path.
  const projects = [
    { path: '/projects/shop-api', time: 2 },
    { path: '/no-time' },
    { path: 'C:\\shop', time: 1 },
  ]
  localStorage.setItem('quality.recentProjects', JSON.stringify(projects))
  // Six documents, of which the sixth must not appear.
  useDocumentStore.setState({
    documents: ['1', '2', '3', '4', '5', '6'].map((id) => document(id, id === '1' ? '/api.yaml' : null)),
  })
  show()
  expect(recent()).toEqual([
    'shop-api · Code Review/projects/shop-api',
    'C:\\shop · Code ReviewC:\\shop',
    'API 1/api.yaml',
    ...['2', '3', '4', '5'].map((id) => `API ${id}Not saved yet`),
  ])
  const choose = vi.fn(async () => false)
  useQualityStore.setState({ choose })
  fireEvent.click(screen.getByText(/^C:.* · Code Review$/))
  expect(choose).toHaveBeenCalledWith('C:\\shop')
})

test('a damaged list of projects is an empty one', () => {
  // JSON that breaks off makes the parser throw; the reader answers with an empty list, and the
  // user sees no error.
  localStorage.setItem('quality.recentProjects', '[{"path"')
  show()
  expect(recent()).toEqual([])
  expect(screen.queryByRole('alert')).toBeNull()
})

test('a document opens in the workspace; one that can not be read says why', async () => {
  useDocumentStore.setState({
    documents: [document('1', null), document('2', null)],
    // Like the page expects, failure is reported in the store and not by a rejection. Document 1
    // leaves an error, document 2 clears it and becomes active, which leads to /spec.
    async select(id: string) {
      await new Promise(setImmediate)
      useDocumentStore.setState(id === '1' ? { error: 'This file is gone.' } : { error: null, activeId: id })
    },
  })
  show()
  fireEvent.click(screen.getByText('API 1'))
  expect((await screen.findByRole('alert')).textContent).toBe('This file is gone.')
  fireEvent.click(screen.getByText('API 2'))
  await waitFor(() => expect(place()).toBe('/spec'))
})

test('one thing happens at a time, and whoever chooses no project stays', async () => {
  // Replaced by the resolve function as soon as choose is called, so the test decides when the
  // dialog ends and with what.
  let answer = (_: boolean) => {}
  const followers = new Set<() => void>()
  // Keeps the listeners, so the test can see that the page has taken its own away after the
  // choice.
  const onFirstChanges = (follow: () => void) => {
    followers.add(follow)
    return () => followers.delete(follow)
  }
  vi.stubGlobal('qualityApi', { onFirstChanges })
  useQualityStore.setState({ choose: () => new Promise((resolve) => (answer = resolve)) })
  show()
  const choose = screen.getByRole<HTMLButtonElement>('button', { name: 'Review a project’s changes…' })
  fireEvent.click(choose)
  expect(choose.disabled).toBe(true)
  // False means that no project was chosen: the page stays, without an error.
  await act(async () => answer(false))
  expect(choose.disabled).toBe(false)
  // What is opened later, and elsewhere, leads nobody away.
  expect(followers.size).toBe(0)
  expect(place()).toBe('/')
  expect(screen.queryByRole('alert')).toBeNull()
})

test('whoever has gone elsewhere while a large project opens stays there', async () => {
  let answer = (_: boolean) => {}
  let tell = (_: object) => {}
  vi.stubGlobal('qualityApi', {
    onFirstChanges(follow: typeof tell) {
      tell = follow
      return () => {}
    },
  })
  useQualityStore.setState({ error: '', choose: () => new Promise((resolve) => (answer = resolve)) })
  // Real routes are needed here, because the page must be unmounted when the user leaves it.
  const open = () => {
    cleanup()
    render(
      <MemoryRouter>
        <Routes>
          <Route path="/" element={<StartPage />} />
          <Route path="*" element={null} />
        </Routes>
        <Place />
        <Link to="/docs">Elsewhere</Link>
      </MemoryRouter>,
    )
    fireEvent.click(screen.getByRole('button', { name: 'Review a project’s changes…' }))
  }
  open()
  // No first changes were told, so the result of choose alone leads to the review.
  await act(async () => answer(true))
  expect(place()).toBe('/quality')
  open()
  fireEvent.click(screen.getByText('Elsewhere'))
  expect(place()).toBe('/docs')
  const workspace = { changes: [], rounds: [], scope: 'git' }
  await act(async () => tell({ root: '/shop', workspace }))
  // Proves that the first changes did arrive; otherwise staying at /docs would show nothing.
  await waitFor(() => expect(useReviewProject.getState().isBeginning).toBe(true))
  await act(async () => answer(true))
  expect(place()).toBe('/docs')
})
