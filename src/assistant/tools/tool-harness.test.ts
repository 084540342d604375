// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { readSpec } from '../../openapi/parse-spec'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { chatSystemPrompt } from '../turn/chat-prompt'
import { hostToolsPreamble } from '../turn/host-tools-preamble'
import { createLongResults, longestResult } from './long-results'
import { runToolWithTimeout, toolRunTimeoutMs } from './run-tool'
import { assistantToolCatalog, findAssistantTool, toolManifest } from './tool-catalog'
import { createToolHarness } from './tool-harness'

/**
 * Its single operation, GET /pets/{petId}, is what the tests below count and what the suggestion
 * for a wrong reference names.
 */
const shop = `openapi: 3.1.0
info: { title: Shop }
paths:
  /pets/{petId}: { get: { operationId: showPet, responses: {} } }
`
const document = (id: string) => ({
  id,
  value: shop,
  name: id,
  path: null,
  hash: null,
  dirty: false,
  closed: false,
})
const show = (activeId: string) => useDocumentStore.setState({ activeId })
const theme = () => useThemeStore.getState().currentTheme

// The stores outlive a test, so each one starts with two documents, "shop" in front and the light
// theme. A switch to dark is then a visible change.
beforeEach(() => {
  useDocumentStore.setState({ documents: [document('shop'), document('other')], activeId: 'shop' })
  useThemeStore.getState().setTheme('light')
})

/** Has the model ask for the dark theme. */
async function askForDark() {
  const harness = createToolHarness('shop')
  const args = { theme: ' DARK ' }
  const answer = await harness.execute({ tool: 'theme.set', args })
  // The caller's object is altered after the call. The theme still turns dark later, which shows
  // that the harness keeps a copy of its own.
  args.theme = 'light'
  const [card] = harness.takeCards()
  if (card?.type !== 'tool-confirm') throw new Error('There is no card.')
  return { harness, answer, card, confirm: (yes = true) => harness.resolveConfirmation(card.confirmId, yes) }
}

test('what changes something waits for the user, and their word counts once', async () => {
  const { answer, card, confirm, harness } = await askForDark()
  expect(answer).toMatchObject({ ok: true, output: { requiresConfirmation: true, tool: 'theme.set' } })
  expect(card).toMatchObject({ title: 'Change UI theme', detail: 'Switch to dark mode', status: 'awaiting' })
  expect(theme()).toBe('light')
  // Both answers are given without waiting in between. The first takes the waiting call out of the
  // map before it awaits anything, so the second finds none.
  expect(await Promise.all([confirm(), confirm()])).toEqual([
    { status: 'applied', canUndo: true },
    { status: 'missing', error: 'This request has expired.' },
  ])
  expect(theme()).toBe('dark')
  // Taking back restores the light theme and uses up the undo, so it can't be taken back twice.
  await harness.takeBack(card.confirmId)
  expect([theme(), harness.canTakeBack(card.confirmId)]).toEqual(['light', false])
  // Just the run itself leaves a trace: neither the question nor taking it back counts as a step.
  expect(harness.drainTrace()).toEqual([{ label: 'Set theme to dark', ok: true }])
  expect([harness.drainTrace(), harness.takeCards()]).toEqual([[], []])
})

// Each row gives the documents shown before the answer, the answer and the status expected. In the
// third row "shop" is in front again, yet the call fails, because leaving the document once is
// enough.
test.each([
  ['cancels', [], false, 'denied'],
  ['is in another document', ['other'], true, 'error'],
  ['has been in another document', ['other', 'shop'], true, 'error'],
])('nothing happens when the user %s', async (_, shown, yes, status) => {
  const { confirm } = await askForDark()
  shown.forEach(show)
  expect(await confirm(yes)).toMatchObject({ status })
  expect(theme()).toBe('light')
  // Any of these answers uses up the call, so a later yes can't revive it.
  expect(await confirm()).toMatchObject({ status: 'missing' })
})

test('a conversation reads its own document, whichever is shown', async () => {
  // The harness is bound to the id "shop", so turning to "other" doesn't change what a reading
  // tool sees.
  const harness = createToolHarness('shop')
  show('other')
  expect(await harness.execute({ tool: 'spec.overview', args: {} })).toMatchObject({
    ok: true,
    output: { title: 'Shop', endpointCount: 1 },
  })
})

test('a call that can not be done answers why', async () => {
  const harness = createToolHarness('shop')
  const errorOf = async (tool: string, args = {}) => {
    const answer = await harness.execute({ tool, args })
    return answer.ok ? undefined : answer.error
  }
  // Ids are matched with their case: "Theme.set" is not "theme.set".
  expect(await errorOf('Theme.set')).toBe('Unknown tool "Theme.set". Use only a listed tool.')
  // The suggestion finds the path template although the reference has a value, 1, in place of the
  // parameter and another method.
  expect(await errorOf('spec.getOperation', { ref: 'PUT /pets/1' })).toBe(
    'Operation PUT /pets/1 does not exist in the current document. Did you mean: GET /pets/{petId}?',
  )
  // Both failures are in the trace, the unknown tool as well as the one that ran and threw.
  expect(harness.drainTrace().map(({ ok }) => ok)).toEqual([false, false])
})

test('a long result is read in parts, and none is cut within a line', async () => {
  // The 900 fields make the result long enough for exactly four parts. Another number of fields,
  // or another limit for a part, changes the counts expected below.
  const schemas = Array.from({ length: 900 }, (_, index) => [
    `Field${index}`,
    { description: 'x'.repeat(40) },
  ])
  const big = JSON.stringify({
    openapi: '3.1.0',
    info: { title: 'Shop', version: '1' },
    paths: {},
    components: { schemas: { Big: { properties: Object.fromEntries(schemas) } } },
  })
  readSpec(big)
  useDocumentStore.setState({ documents: [{ ...document('shop'), value: big }] })
  const harness = createToolHarness('shop')
  const read = async (tool: string, args: object) => {
    const answer = await harness.execute({ tool, args: { ...args } })
    return answer.ok ? String(answer.output) : answer.error!
  }
  const parts = [await read('spec.getSchema', { name: 'Big' })]
  expect(parts[0]).toMatch(
    /^\[Part 1 of 4\. For the next one call result\.more with \{"id":"r1","part":2\}\.\]\n/,
  )
  for (const part of [2, 3, 4]) parts.push(await read('result.more', { id: 'r1', part }))
  // Each part begins with a line about itself, which is cut off here. The rest must join into
  // valid JSON, so nothing may be lost or doubled between parts.
  const whole = parts.map((part) => part.slice(part.indexOf('\n') + 1)).join('')
  expect(JSON.parse(whole).schema.properties).toHaveProperty('Field899')
  expect(await read('result.more', { id: 'r1', part: 5 })).toContain('There is no part 5 of "r1"')

  // Of many the oldest goes.
  const results = createLongResults()
  // Each text is one character over the limit, so each is kept under an id. After thirteen of them
  // r1 is gone, while r2 to r13, twelve in all, remain.
  for (let count = 0; count < 13; count++) results.fit('x'.repeat(longestResult + 1))
  expect(['r1', 'r2', 'r13'].map((id) => results.read(id, 2) !== undefined)).toEqual([false, true, true])
})

test('a model reads of no tool that it is not offered', () => {
  // The area is what stands before the dot, "theme" for "theme.get". The pattern below uses these
  // to find whatever looks like a tool name in the prompts.
  const areas = new Set(assistantToolCatalog.map(({ id }) => id.split('.')[0]))
  const told = `${chatSystemPrompt}${hostToolsPreamble({ manifest: toolManifest(), functions: [], named: '' }, false)}`
  const named = told.match(new RegExp(`\\b(?:${[...areas].join('|')})\\.[a-z]\\w+`, 'g')) ?? []
  // One name without a tool is expected. The sets must be equal, so the test also fails when that
  // name is no longer mentioned.
  expect(new Set(named.filter((name) => !findAssistantTool(name)))).toEqual(new Set(['datamodel.open']))
})

test('a tool that never ends is not waited for', async () => {
  // The clock has to be replaced before the call, or its time limit would run on real time.
  vi.useFakeTimers()
  const endless = { ...findAssistantTool('theme.get')!, run: () => new Promise<never>(() => {}) }
  const run = runToolWithTimeout(endless, {}, { documentId: '', readSpec: vi.fn(), readMore: vi.fn() })
  // The expectation is attached before time moves on, so the rejection has a handler when it
  // comes. Awaiting it here would never end.
  const message = expect(run).rejects.toThrow('The "theme.get" operation did not finish within 120 seconds.')
  await vi.advanceTimersByTimeAsync(toolRunTimeoutMs)
  await message
  vi.useRealTimers()
})
