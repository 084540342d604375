// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { DiskChange } from '../bridge/services/workspace'
import { createDocumentStore } from './document-store'
import { type MergeEdits, type MergeJob, mergeEdits } from './merge/merge-edits'
import type { WorkspaceDocument } from './workspace-document'

/** Long texts are brought together elsewhere, which takes its time. */
const merges = vi.hoisted(
  () => [] as { job: MergeJob; done: (edits: MergeEdits) => void; fail: () => void }[],
)
// This mock answers with a promise, so join keeps the merge waiting; a test decides when and in
// which order each one ends, through done or fail.
vi.mock('./merge/merge-in-page', () => ({
  mergeInPage: (job: MergeJob) =>
    new Promise<MergeEdits>((done, reject) =>
      merges.push({ job, done, fail: () => reject(new Error('late')) }),
    ),
}))

const text = 'openapi: 3.1.0\ninfo: {title: Pets}\nservers: []\npaths:\n  /a: {}\n  /b: {}\n'
const document: WorkspaceDocument = {
  id: 'd',
  name: 'pets.yaml',
  path: '/pets.yaml',
  hash: 'h1',
  value: text,
  dirty: false,
  closed: false,
}
const theirs = (value: string, hash: string): DiskChange => ({
  id: 'd',
  path: '/pets.yaml',
  value,
  hash,
  missing: false,
})
const onDisk = text.replace('/b: {}', '/b: {get: {}}')

async function open() {
  // The mock pushes into this one array, so it is emptied in place; entries of an earlier test
  // would shift the places that finish counts.
  merges.length = 0
  vi.stubGlobal('workspaceApi', undefined)
  const open = { documents: [document], activeId: 'd' }
  const store = createDocumentStore({
    restore: async () => open,
    keep: () => {},
    flush: async () => true,
    leave: () => {},
  })
  await store.getState().initialize()
  const value = () => store.getState().documents[0]!.value
  const finish = async (place: number) => {
    const { job, done } = merges[place]!
    done(mergeEdits(job))
    // Resolving only queues what join has hung on the promise; one timer turn lets that run before
    // the test looks at the store.
    await new Promise((rest) => setTimeout(rest))
  }
  return { state: store.getState, value, finish }
}

test('what is typed while long texts are brought together is not lost, nor is what another program wrote', async () => {
  const { state, value, finish } = await open()
  const typed = text.replace('Pets', 'Ours')
  state().update('d', typed)
  void state().diskChanged(theirs(onDisk, 'h2'))
  // The same hash and an unchanged own text match the merge that still runs, so diskChanged hands
  // back its task.
  void state().diskChanged(theirs(onDisk, 'h2'))
  expect(merges, 'told twice').toHaveLength(1)
  const more = typed.replace('Ours', 'Ours, and more')
  state().update('d', more)
  await finish(0)
  // The first merge was made for typed, but the document holds more by now: its edits are dropped
  // and diskChanged starts again, which makes the second entry.
  expect([value(), merges.length]).toEqual([more, 2])
  await finish(1)
  expect(value()).toBe(more.replace('/b: {}', '/b: {get: {}}'))
  expect(state().documents[0]).toMatchObject({ dirty: true, hash: 'h2' })
})

test('only the latest state of a file comes in, whichever is ready first', async () => {
  const { state, value, finish } = await open()
  state().update('d', text.replace('Pets', 'Ours'))
  void state().diskChanged(theirs(onDisk, 'h2'))
  void state().diskChanged(theirs(onDisk.replace('get', 'put'), 'h3'))
  await finish(1)
  // The h3 merge took the place of the h2 one in the map and has settled; this answer finds itself
  // no longer registered and touches neither text nor hash.
  await finish(0)
  expect(value()).toBe(text.replace('Pets', 'Ours').replace('/b: {}', '/b: {put: {}}'))
  expect(state().documents[0]!.hash).toBe('h3')
  expect(merges, 'nobody asks for the older one again').toHaveLength(2)
})

test('an answer to a question about an earlier text waits for what was typed since', async () => {
  const { state, value, finish } = await open()
  const typed = text.replace('Pets', 'Ours')
  state().update('d', typed)
  void state().diskChanged(theirs(onDisk.replace('Pets', 'Theirs'), 'h2'))
  await finish(0)
  expect(state().conflicts).toHaveLength(1)
  const since = (value: string) => value.replace('paths:', 'paths: # typed since')
  // Both sides changed the title, so a question stands whose merged.from is typed. This update
  // starts a merge with the new text, and resolve, seeing that merged.from differs from the
  // document, decides nothing yet.
  state().update('d', since(typed))
  state().resolve('d', true)
  expect([value(), state().conflicts.length]).toEqual([since(typed), 1])
  await finish(merges.length - 1)
  state().resolve('d', true)
  expect(value()).toBe(since(onDisk.replace('Pets', 'Theirs')))
  expect(state().conflicts).toEqual([])
})

test('texts that can not be brought together are one or the other: the file’s, or what its user chooses', async () => {
  const { state, value } = await open()
  const fail = async () => {
    merges.at(-1)!.fail()
    await new Promise((rest) => setTimeout(rest))
  }
  // Nothing has been typed yet, so when the merge fails the file's text is taken whole, without a
  // question.
  void state().diskChanged(theirs(onDisk, 'h2'))
  await fail()
  expect([value(), state().conflicts]).toEqual([onDisk, []])
  state().update('d', 'mine')
  void state().diskChanged(theirs(text, 'h3'))
  await fail()
  expect([value(), state().conflicts]).toMatchObject(['mine', [{ id: 'd', value: text, hash: 'h3' }]])
  // After a failed merge the conflict has no merged part, so resolve has no earlier text to
  // compare with and decides at once.
  state().resolve('d', true)
  expect([value(), state().conflicts]).toEqual([text, []])
})
