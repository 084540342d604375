import { expect, test } from 'vitest'
import { english } from '../test/english'
import { buildCapabilityCard } from './build-capability-card'
import { capabilityPrompt } from './capability-prompt'

const document = (...refs: string[]) => ({
  info: { title: 'Shop' },
  paths: Object.fromEntries(
    refs.map((ref) => ref.split(' ')).map(([method, path]) => [path, { [method!]: {} }]),
  ),
})
const pets = document('get /pets/{id}', 'post /pets')
const cardOf = (menu: object | string | null, spec: unknown = pets, desktop = true) =>
  buildCapabilityCard(menu && JSON.stringify(menu), spec, { desktop }, english)
const menu = (...groups: [string, ...object[]][]) => ({
  greeting: ' A pet\nshop ',
  groups: groups.map(([id, ...items]) => ({ id, items })),
})
const item = (action: string, more: object = {}) => ({ action, title: 'Do', ...more })
const actionsOf = ({ groups }: ReturnType<typeof cardOf>) =>
  groups.map(({ id, items }) => [id, ...items.map(({ action }) => action)])

test('of a menu that a model wrote, what can be done stays', () => {
  const card = cardOf(
    menu(
      ['Design', item('design.yaml')],
      [
        'test',
        item('docs.open'),
        item('debug.open', { refs: ['DELETE /nowhere'] }),
        item('test.single', {
          title: 'x'.repeat(70),
          refs: ['GET /pets/1', 'GET /pets/{id}', 'DELETE /nowhere'],
          recommended: true,
        }),
      ],
      ['scenario', item('scenario.run', { recommended: true, badge: ' 2  steps ' })],
      ['advanced', item('mock.start'), item('files.delete'), item('constructor')],
    ),
    pets,
    false,
  )
  expect(card).toEqual({
    type: 'capability',
    cardId: expect.stringMatching(/^cap-card-/),
    greeting: 'A pet shop',
    groups: [
      {
        id: 'test',
        items: [
          {
            itemId: expect.any(String),
            action: 'test.single',
            title: `${'x'.repeat(63)}…`,
            refs: ['GET /pets/{id}'],
            recommended: true,
          },
        ],
      },
      {
        id: 'scenario',
        items: [
          { itemId: expect.any(String), action: 'scenario.run', title: 'Do', refs: [], badge: '2 steps' },
        ],
      },
    ],
  })
})

test('the menu that a model is shown is let in whole', () => {
  const shown = capabilityPrompt.split('\n').find((line) => line.startsWith('{'))!
  const shop = document('get /orders', 'post /payments')
  Object.assign(shop.paths['/orders']!, { post: {} })
  expect(buildCapabilityCard(shown, shop, { desktop: true }, english)).toMatchObject(JSON.parse(shown))
})

test('a menu is never longer than people read', () => {
  const many = Array(6).fill(item('design.yaml'))
  const design: [string, ...object[]] = ['design', ...many]
  expect(actionsOf(cardOf(menu(design, design, design, design))).map((group) => group.length - 1)).toEqual([
    4, 4, 2,
  ])
  const sixth = menu(['a'], ['b'], ['c'], ['d'], ['e'], design)
  expect(cardOf(sixth).fallback).toBe(true)
})

test.each([
  ['no model', null, pets],
  ['no greeting', { groups: menu(['design', item('design.yaml')]).groups }, pets],
  ['nothing that can be done', menu(['scenario', item('scenario.run')]), document('get /a')],
  ['no JSON', 'Sorry.', pets],
])('with %s there is a menu of our own', (_, suggested, spec) => {
  expect(cardOf(suggested, spec).fallback).toBe(true)
})

test('our own menu follows the document', () => {
  const empty = cardOf(null, {})
  expect([empty.greeting, actionsOf(empty)]).toEqual([
    'Your Untitled API workspace is empty — let’s design an API.',
    [['design', 'design.extend', 'design.yaml']],
  ])
  const broken = cardOf(null, null)
  expect([broken.greeting, actionsOf(broken)]).toEqual([
    'Cannot parse document.',
    [['design', 'design.yaml']],
  ])
  const card = cardOf(null, document('post /users/register', 'post /sessions/login'))
  expect([card.greeting, actionsOf(card)]).toEqual([
    'Shop · 2 endpoints across 2 groups',
    [
      ['design', 'design.extend', 'design.yaml'],
      ['test', 'test.single', 'test.single'],
      ['scenario', 'scenario.plan', 'scenario.run'],
      ['quality', 'docs.open', 'docs.generate', 'ci.guide'],
      ['advanced', 'datamodel.open', 'mock.start'],
    ],
  ])
  expect(card.groups[2]!.items[1]).toMatchObject({
    refs: ['POST /users/register', 'POST /sessions/login'],
    badge: '2 steps',
  })
  const related = cardOf(null, document('post /auth/register', 'post /auth/login'))
  expect(related.greeting).toBe('Shop · 2 endpoints')
  expect(related.groups[2]!.items[1]!.refs).toEqual(['POST /auth/login', 'POST /auth/register'])
  for (const spec of [null, document('get /a'), pets]) {
    const items = cardOf(null, spec).groups.flatMap((group) => group.items)
    expect(items.filter(({ recommended }) => recommended).length).toBe(1)
  }
})

test('without a model our own menu begins with what needs none', () => {
  const place = { desktop: true, hasModel: false }
  const card = buildCapabilityCard(null, pets, place, english)
  expect(actionsOf(card)[2]).toEqual(['scenario', 'scenario.run', 'scenario.plan'])
  const items = card.groups.flatMap((group) => group.items)
  expect(items.filter(({ recommended }) => recommended).map(({ action }) => action)).toEqual(['test.single'])
})
