/*
 * Checks the tab functions as steps from one state of open tabs to the next. A case lists its
 * steps, after applies them in order to noTabs, and shown turns the outcome into short strings
 * that are compared. Thus one line of expectation covers the order of the tabs, which is active
 * and which are mere previews.
 */
import { expect, test } from 'vitest'
import * as edit from './open-tabs'

/**
 * Method and path both go into the id, so node('get') is 'op:Pets:get:/pets'. In the pointer the
 * path is encoded and becomes '/paths/%2Fpets/get'.
 */
const node = (method: string, path = '/pets'): edit.TabNode => ({
  id: `op:Pets:${method}:${path}`,
  name: method,
  metadata: { kind: 'operation', method, path, pointer: `/paths/${encodeURIComponent(path)}/${method}` },
})
/**
 * '>' marks the active tab and '?' a preview, so '>put?' is an active preview of put. A tab
 * without a node goes by its scratch id, and one with neither is called 'overview'.
 */
const shown = ({ tabs, activeId }: edit.OpenTabs) =>
  tabs.map(({ id, node, scratchId, preview }) => {
    const name = node?.name ?? scratchId ?? 'overview'
    return `${id === activeId ? '>' : ''}${name}${preview ? '?' : ''}`
  })
/**
 * Every step gets the tabs that the step before it returned, so the order of the arguments
 * matters.
 */
const after = (...steps: ((open: edit.OpenTabs) => edit.OpenTabs)[]) =>
  shown(steps.reduce((open, step) => step(open), edit.noTabs))
const click = (method: string) => (open: edit.OpenTabs) => edit.openNode(open, node(method), 'test')
/**
 * The last argument is what sets it apart from click: the tab is kept and no longer gives way to
 * the next preview.
 */
const doubleClick = (method: string) => (open: edit.OpenTabs) =>
  edit.openNode(open, node(method), 'test', true)
/**
 * Asks nodeTab for the id, so the cases do not depend on how it is put together.
 */
const idOf = (method: string) => edit.nodeTab(node(method), 'test').id

// 'overview' stands in each expected list though no step opens it, and it is all that remains when
// the last request is closed.
test.each([
  [
    'a click opens a preview, which the next one replaces',
    [click('get'), click('put')],
    ['overview', '>put?'],
  ],
  [
    'a double click keeps it',
    [click('get'), doubleClick('get'), click('put'), click('get')],
    ['overview', '>get', 'put?'],
  ],
  [
    'an edit keeps it, too',
    [click('get'), (open: edit.OpenTabs) => edit.pinNode(open, node('get')), click('put')],
    ['overview', 'get', '>put?'],
  ],
  [
    'the tab that takes the place of a closed one is active',
    [
      ...['get', 'put', 'post'].map(doubleClick),
      (open: edit.OpenTabs) => edit.selectTab(open, idOf('put')),
      (open: edit.OpenTabs) => edit.closeTab(open, idOf('put')),
    ],
    ['overview', 'get', '>post'],
  ],
  [
    'where none does, it is the last',
    [...['get', 'put', 'post'].map(doubleClick), (open: edit.OpenTabs) => edit.closeTab(open, idOf('post'))],
    ['overview', 'get', '>put'],
  ],
  [
    'the last request leaves no other tool open',
    [click('get'), (open: edit.OpenTabs) => edit.closeNode(open, node('get'))],
    ['overview'],
  ],
  [
    'a moved operation keeps its place',
    [
      ...['get', 'put'].map(doubleClick),
      (open: edit.OpenTabs) => edit.selectTab(open, idOf('get')),
      (open: edit.OpenTabs) => edit.retargetNode(open, node('get'), node('copy')),
    ],
    ['overview', '>copy', 'put'],
  ],
  [
    'a quick request that joins the document becomes its operation',
    [
      (open: edit.OpenTabs) => edit.openTab(open, edit.scratchTab('quick')),
      click('get'),
      (open: edit.OpenTabs) => edit.promoteScratch(open, 'quick', node('put')),
    ],
    ['overview', 'get?', '>put'],
  ],
  [
    'another tool shows its own tab',
    [click('get'), (open: edit.OpenTabs) => edit.followMode(open, 'spec')],
    ['>overview', 'get?'],
  ],
  [
    'a tool shows the tab again that it was left with',
    [
      ...['get', 'put', 'post'].map(doubleClick),
      (open: edit.OpenTabs) => edit.selectTab(open, idOf('put')),
      (open: edit.OpenTabs) => edit.followMode(open, 'spec'),
      (open: edit.OpenTabs) => edit.followMode(open, 'test'),
    ],
    ['overview', 'get', '>put', 'post'],
  ],
  [
    'operations that have gone lose their tabs',
    [...['get', 'put'].map(doubleClick), (open) => edit.closeLost(open, { paths: { '/pets': { get: {} } } })],
    ['overview', '>get'],
  ],
] as [string, ((open: edit.OpenTabs) => edit.OpenTabs)[], string[]][])('%s', (_, steps, expected) => {
  expect(after(...steps)).toEqual(expected)
})

test('an operation has one tab, whichever folder it was opened from', () => {
  // Another id with the same method and path. One tab in the result means that the id of the node
  // alone does not tell operations apart.
  const elsewhere = { ...node('get'), id: 'op:Dogs:get:/pets' }
  expect(after(doubleClick('get'), (open) => edit.openNode(open, elsewhere, 'test'))).toEqual([
    'overview',
    '>get',
  ])
})
