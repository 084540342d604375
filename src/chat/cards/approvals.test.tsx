// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { type ComponentType, Suspense } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { i18nReady } from '../../platform/texts-ready'
import { scenarioPlanCard } from '../../scenario/model/cards/plan-card'
import { scenarioRunCard } from '../../scenario/model/cards/run-card'
import { analyzeScenarioDataFlow } from '../../scenario/model/flow/data-flow'
import { createRunState } from '../../scenario/model/run/run-state'
import type { CardOf, CardType, PatchOp } from '../model/cards'
import type { CardProps } from './card-actions'
import { cardTable } from './card-table'

// Returned from the hook, so that Vitest waits for the texts: the tests find buttons by their
// English names.
beforeEach(() => i18nReady)
afterEach(cleanup)

/**
 * `setup` also puts a clipboard stub into the page, which the test of 'Copy link' reads back.
 */
const user = userEvent.setup()
/** Answers what the buttons of the card ask for, in the order of pressing. */
async function press<Type extends CardType>(card: CardOf<Type>, names: (string | RegExp)[], error?: string) {
  // One test may call this several times. A card left from the call before could offer a second
  // button of the same name, and `findByRole` rejects when two match. The new card stays in the
  // page after the return, for the checks that follow.
  cleanup()
  const asked: unknown[] = []
  const Card = cardTable[card.type as Type] as ComponentType<CardProps<Type>>
  // No card is disabled from outside here, and each is told that it has a diff. A button that asks
  // for nothing is therefore held back by the card's own data.
  render(
    <Suspense>
      <Card card={card} act={(action) => asked.push(action)} disabled={false} hasDiff error={error} />
    </Suspense>,
  )
  // Pressed one after another, so the answers come in the order of `names`. A string must equal
  // the whole name of a button, a pattern may match a part. A disabled button is found too, but
  // pressing it adds nothing. With no names nothing is waited for, and the caller has to wait for
  // the card itself.
  for (const name of names) await user.click(await screen.findByRole('button', { name }))
  return asked
}
const text = () => document.body.textContent

test('whoever applies a change has read what it deletes, and why it did not work', async () => {
  // The removal gives the button its name, 'Apply and delete'. A patch without operations, further
  // down, has a plain 'Apply'.
  const remove: PatchOp = { op: 'remove', path: ['paths', '/pets'] }
  const affects = { paths: [], resources: [] }
  const asked = await press<'patch'>(
    { type: 'patch', summary: 'Tidy up', affects, ops: [remove] },
    ['Apply and delete'],
    'The text is broken.',
  )
  expect(asked).toEqual(['apply'])
  expect(text()).toContain('/pets')
  expect(screen.getByRole('alert').textContent).toBe('The text is broken.')
})

test('a tool runs only once somebody has agreed to what it would do now', async () => {
  const asks = { cardId: 'c', confirmId: 'c', tool: 'delete', title: 'Delete', detail: 'Deletes pets.yaml' }
  // `isAskedAnew` stands for a second question after the first went out of date; the alert has to
  // say so.
  const card = { type: 'tool-confirm', ...asks, status: 'awaiting', isAskedAnew: true } as const
  // Both buttons can be pressed on one card, since `act` only records here and the status stays
  // 'awaiting'.
  expect(await press<'tool-confirm'>(card, ['Cancel', 'Approve'])).toEqual([false, true])
  expect(screen.getByRole('alert').textContent).toMatch('has changed since')
  expect(text()).toContain('Deletes pets.yaml')

  // Whatever a model calls it.
  const command = { label: 'Show the weather', action: 'terminal.run', command: 'rm -r pets' } as const
  const action = { type: 'action', title: 'Next', actions: [command] } as const
  // The fresh array replaces the readonly one that `as const` makes. Nothing is pressed, so the
  // next line waits for the button, and label and command are read from it without a space between
  // them.
  await press<'action'>({ ...action, actions: [command] }, [])
  expect((await screen.findByRole('button')).textContent).toBe('Show the weatherrm -r pets')
})

test('an answer is given once', async () => {
  const options = ['Yes', 'No'].map((label) => ({ label, value: label }))
  const card = { type: 'question', question: 'Sure?', options, answered: true, answer: 'No' } as const
  // The button 'Yes' must still be there, or the search for it would fail; pressing it has to ask
  // for nothing.
  expect(await press<'question'>({ ...card, options }, ['Yes'])).toEqual([])
})

test('a plan shows each line that its scripts would run, and can be stopped while it does', async () => {
  // The escape is a real character in this string: it turns the direction of reading, so that
  // 'gnirts' would show as 'string'. The card has to print the six characters of the escape
  // instead, which is why the check below doubles the backslash.
  const scripts = { preRequest: 'send()', test: 'pm.test("\u202egnirts")' }
  const plan = { name: 'Shop', steps: [{ ref: 'GET /pets', request: { scripts } }] }
  const analysis = analyzeScenarioDataFlow(plan, buildApiInventory({ paths: { '/pets': { get: {} } } })!)
  expect(await press<'scenario-plan'>(scenarioPlanCard('p', analysis, true, plan), ['Run scenario'])).toEqual(
    ['run'],
  )
  expect(text()).toContain('send()')
  // Only the third argument differs from the plan above. The button is still found but asks for
  // nothing, and the scripts are then looked for in this card, the last one drawn.
  const incomplete = scenarioPlanCard('p', analysis, false, plan)
  expect(await press<'scenario-plan'>(incomplete, ['Run scenario'])).toEqual([])
  // Nothing in it turns the direction of reading.
  expect(text()).toContain('pm.test("\\u202egnirts")')

  // A new run state gets its phase overwritten, so that the card offers 'Cancel' without anything
  // having run.
  const running = scenarioRunCard('r', { ...createRunState('r', plan), phase: 'running' }, 'p')
  expect(await press<'scenario-run'>(running, ['Cancel'])).toEqual(['cancel'])

  const counts = {
    total: 2,
    passed: 1,
    failed: 0,
    errors: 0,
    refused: 0,
    skipped: 1,
    passRate: 50,
    durationMs: 1,
  }
  const report = { name: 'Shop', status: 'cancelled', variables: {}, summary: counts, steps: [] } as const
  const card = { type: 'scenario-report', cardId: 'e', runCardId: 'r', steps: [] } as const
  const { name, status, summary } = report
  await press<'scenario-report'>(
    { ...card, steps: [], name, status, summary, report: { ...report, steps: [] } },
    [],
  )
  // `press` had no button to wait for, so the wait for the card happens here.
  await screen.findByText('The run was cancelled.')
})

test('each button of a card asks for what it says, and for the endpoint that it stands beside', async () => {
  const refs = ['GET /pets', 'GET /cats']
  const plan = { name: 'Shop', steps: refs.map((ref) => ({ ref })) }
  const paths = { '/pets': { get: {} }, '/cats': { get: {} } }
  const analysis = analyzeScenarioDataFlow(plan, buildApiInventory({ paths })!)
  const gates = ['Data', 'Variables', 'Assertions', 'Refine', 'Stops at first failure']
  // The anchors matter: the quoting button also has 'GET /cats' in its name, and an open pattern
  // would match both. The second endpoint is pressed, so a card that answered with its first would
  // fail.
  const beside = [/^GET.*cats$/, 'Quote GET /cats into the composer']
  expect(
    await press<'scenario-plan'>(scenarioPlanCard('p', analysis, true, plan), [...gates, ...beside]),
  ).toEqual([
    ...[{ show: 'data' }, { show: 'variables' }, { show: 'assertions' }, 'refine', 'toggle-stop'],
    ...[{ open: 'GET /cats' }, { quote: 'GET /cats' }],
  ])

  const affects = { paths: [], resources: [] }
  const patch = { type: 'patch', summary: 'Tidy up', affects, ops: [] } as const
  expect(await press<'patch'>({ ...patch, ops: [] }, ['Reject', 'Preview', 'Apply'])).toEqual([
    ...['reject', 'preview', 'apply'],
  ])
  expect(await press<'patch'>({ ...patch, ops: [], status: 'applied' }, ['Diff'])).toEqual(['inspect'])
  const address = { label: 'Prices', url: 'https://korrindal.test/prices' }
  const link = { type: 'official-link', cardId: 'l', ...address } as const
  // 'Copy link' is handled by the card itself: only the second press reaches `act`, and the
  // clipboard shows what the first one did.
  expect(await press<'official-link'>(link, ['Copy link', /browser/i])).toEqual(['open'])
  expect(await navigator.clipboard.readText()).toBe(link.url)
  // `slice(4)` cuts off 'GET ', so 'GET /cats' gives the path '/cats'.
  const operations = refs.map((ref) => ({
    ref,
    method: 'GET',
    path: ref.slice(4),
    summary: '',
    protocol: 'http',
  }))
  const list = { type: 'operation-list', title: 'All', operations, count: 2 }
  expect(await press(list as unknown as CardOf<'operation-list'>, [/cats/])).toEqual(['GET /cats'])
  const fix = { type: 'scenario-fix', summary: 'Wait', instruction: 'Wait first' }
  expect(await press(fix as unknown as CardOf<'scenario-fix'>, ['Update scenario'])).toEqual(['apply'])
})

test('of several entries of a card, the one that is pressed is what its user gets', async () => {
  const actions = ['/test', '/docs', '/models'].map((route) => ({ label: `To ${route}`, route }))
  const next = { type: 'action', title: 'Next', actions }
  // Pressed against the order of the list, so that neither position nor order of drawing can pass
  // for the right answer. Each answer is the whole action, not its label.
  expect(await press(next as CardOf<'action'>, ['To /docs', 'To /test'])).toEqual([actions[1], actions[0]])

  const items = ['Design', 'Tidy up', 'Explain'].map((title) => ({ itemId: title, title, refs: [] }))
  const menu = {
    type: 'capability',
    greeting: 'Hello',
    groups: [{ id: 'design', items }],
    first: ['Explain'],
  }
  // 'Explain' is named in `first` and must be drawn once only: a second copy in its group would
  // make the search fail. 'Connect' is offered because `first` is set.
  const more = ['Explain', 'Refresh suggestions', /Connect/]
  expect(await press(menu as unknown as CardOf<'capability'>, more)).toEqual([items[2], 'refresh', 'connect'])
  // Without `first` the entries stand in their groups, and each still answers with its own item.
  const whole = { ...menu, first: undefined } as unknown as CardOf<'capability'>
  expect(await press(whole, ['Tidy up'])).toEqual([items[1]])

  // Both steps fail, so 'Open in Test' has a choice: the first failed one is expected, its method
  // in lower case.
  const steps = ['GET /pets', 'GET /cats'].map((ref, index) => {
    return {
      index,
      ref,
      name: ref,
      status: 'failed',
      assertions: 1,
      assertionsFailed: 1,
      response: { status: 401 },
    }
  })
  const summary = {
    total: 2,
    passed: 0,
    failed: 2,
    errors: 0,
    refused: 0,
    skipped: 0,
    passRate: 0,
    durationMs: 1,
  }
  const run = {
    cardId: 'r',
    planCardId: 'p',
    name: 'Shop',
    status: 'failed',
    phase: 'failed',
    steps,
    logs: [],
  }
  const report = { ...run, type: 'scenario-report', summary, report: { ...run, summary } }
  const buttons = ['Rerun', 'Open in Test', 'Debug failure', 'Open report', 'HTML report']
  expect(await press(report as unknown as CardOf<'scenario-report'>, [/cats/, ...buttons])).toEqual([
    { open: 'GET /cats' },
    'rerun',
    { test: { method: 'get', path: '/pets' } },
    ...['debug', 'show', 'export'],
  ])
  // However a run has ended, it can be started again; the spread comes first, so that `phase`
  // replaces the one in `run`.
  for (const phase of ['failed', 'error', 'cancelled']) {
    const ended = { ...run, phase, type: 'scenario-run' } as unknown as CardOf<'scenario-run'>
    expect(await press(ended, [/cats/, 'Run again'])).toEqual([{ open: 'GET /cats' }, 'rerun'])
  }
  // 'Undo' belongs to a tool that was applied and can be undone, unlike the awaiting one above.
  const done = { type: 'tool-confirm', cardId: 'c', title: 'Delete', status: 'applied', canUndo: true }
  expect(await press(done as unknown as CardOf<'tool-confirm'>, ['Undo'])).toEqual(['undo'])
  const link = { type: 'official-link', cardId: 'l', label: 'Site', url: 'https://a.test' } as const
  expect(await press<'official-link'>(link, ['Open in browser'])).toEqual(['open'])
})
