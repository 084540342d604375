// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { nodeTab, overviewTab, scratchTab } from './open-tabs'
import { readTabs, storeTabs } from './stored-tabs'

/**
 * The tab id is built from `pointer`, in which `~1` stands for a slash inside a JSON Pointer
 * segment.
 */
const operation = {
  id: 'n1',
  name: 'List',
  metadata: { method: 'get', path: '/pets', pointer: '/paths/~1pets/get' },
}

test('tabs come back as they were left, without requests that are gone and with those that stand nowhere else', () => {
  const { add, addDraft, remove } = useScratchRequestStore.getState()
  const [kept, gone, other] = [add('shop', 'http'), add('shop', 'http'), add('game', 'http')]
  // `other` belongs to the document `game`, so its tab is dropped on reading although it was
  // stored with `shop`.
  const tabs = [
    overviewTab,
    nodeTab(operation as never, 'test'),
    ...[kept, gone, other].map(({ id }) => scratchTab(id)),
  ]
  // The active tab is the one whose request is removed next, which makes reading fall back to the
  // overview.
  storeTabs('shop', { tabs, activeId: scratchTab(gone.id).id, leftId: 'spec:overview' })
  remove(gone.id)
  // Made after storing, so no stored entry names it and it comes last.
  const draft = addDraft('shop', 'http')
  const found = readTabs('shop')
  expect(found.tabs.map(({ id }) => id)).toEqual([
    overviewTab.id,
    'test:/paths/~1pets/get',
    scratchTab(kept.id).id,
    scratchTab(draft.id).id,
  ])
  expect([found.activeId, found.leftId]).toEqual([overviewTab.id, 'spec:overview'])
  storeTabs('shop', { tabs, activeId: tabs[1]!.id })
  expect(readTabs('shop').activeId).toBe(tabs[1]!.id)

  // Broken JSON, a list in place of an object, and entries of the wrong shape all leave just the
  // overview.
  for (const damaged of ['{', '[]', '{"tabs": [1, {"mode": "test", "node": {}}, {"scratchId": "x"}]}']) {
    localStorage.setItem('korrindal:open-tabs:v1:cafe', damaged)
    expect(readTabs('cafe')).toEqual({ tabs: [overviewTab], activeId: overviewTab.id })
  }
})
