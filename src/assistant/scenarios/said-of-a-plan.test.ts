// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { isRunning } from '../../chat/conversation/conversation-state'
import { useConversationStore } from '../../chat/history/conversation-store'
import { cardsOf } from '../../chat/model/change-cards'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { homeOfDocument } from '../../request/model/variables'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import { useRunHostChooser } from '../../scenario/run/run-host-chooser'
import { type LiveConversation, openConversation } from '../live-conversation'

/**
 * Holds a real conversation about a small pet API, with a fake model and a fake run host, and
 * checks what a typed sentence leads to: a run, a question about the server, or a request to the
 * model. Before each test the conversation is opened and given a first plan of three steps. The
 * fakes note what reached them in `asked` and `runs`, and the fake model answers with `next`,
 * which a test therefore sets before it asks for a plan. Runs wait at the host chooser until a
 * test finishes it with an address or with null.
 */
const value = `openapi: 3.1.0
info: {title: Pets, version: '1'}
servers:
  - {url: 'https://api.pets.test', description: Production}
  - {url: 'https://staging.pets.test', description: Staging}
  - {url: 'https://eu-1.pets.test', description: 'EU-West (new/old) [1]'}
paths:
  /pets: {post: {responses: {'201': {description: Created}}}}
  /pets/{id}:
    parameters: [{name: id, in: path, required: true, schema: {type: string}}]
    get: {responses: {'200': {description: OK}}}
    delete: {responses: {'204': {description: Gone}}}
`
const create = { ref: 'POST /pets', request: { extract: [{ name: 'id', from: 'body', path: '$.id' }] } }
/**
 * `{{id}}` stands for what the create step takes from `$.id` of its response, so these steps make
 * sense only after that one.
 */
const ofPet = (ref: string) => ({ ref, request: { values: { path: { id: '{{id}}' } } } })
const plan = { name: 'Pets', steps: [create, ofPet('GET /pets/{id}'), ofPet('DELETE /pets/{id}')] }

/** Where each run went, and what it was to do. */
let runs: { server?: string; scenario: ScenarioDefinition }[]
/** What the model has been asked. */
let asked: string[]
/** The plan that it answers with. */
let next: object
let chat: LiveConversation

beforeEach(async () => {
  runs = []
  asked = []
  // Tests put another object in `next` and leave the shared `plan` as it is, so each one starts
  // with the same three steps.
  next = plan
  const document = { id: 'pets', name: 'Pets', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [document], activeId: 'pets' })
  // A model that understands no condition, and answers with the plan as it is.
  const request = async ({ url, body }: { url: string; body: string }) => {
    // Only chat completions are answered as a model would; whatever else is requested gets a 404.
    if (!url.endsWith('/chat/completions'))
      return { success: true, status: 404, statusText: '', bodyText: '' }
    const { messages } = JSON.parse(body)
    asked.push(messages.at(-1).content)
    // A request for a plan is told by how its first message begins. If that wording changes, no
    // plan comes back and the wait for a plan card below fails in every test.
    const isPlan = messages[0].content.startsWith('You design executable')
    const content = JSON.stringify(isPlan ? next : { message: 'As you like.' })
    const bodyText = JSON.stringify({ choices: [{ message: { content }, finish_reason: 'stop' }] })
    return { success: true, status: 200, statusText: '', bodyText }
  }
  const run = async ({
    scenario,
    config,
  }: {
    scenario: ScenarioDefinition
    config: { serverUrl?: string }
  }) => {
    // The run is noted before it fails, so a test can see where it was sent although no report
    // comes of it.
    runs.push({ server: config.serverUrl, scenario })
    return { success: false, error: 'No network here.' }
  }
  // Both bridges stand in `window` before the conversation is opened and the first plan is asked
  // for.
  Object.assign(window, {
    aiChatApi: { request, cancel: async () => {} },
    scenarioApi: { run, onEvent: () => () => {}, cancel: async () => {} },
  })
  chat = openConversation('pets', useConversationStore.getState().create('pets'))
  await vi.waitFor(() => expect(chat.store.getState().history).toBe('read'))
  chat.scenarios.planScenario('Try the pets')
  await vi.waitFor(() => expect(chat.scenarios.latestPlanCardId()).toBeDefined())
  await idle()
  // The first plan has put its own request in `asked`. Emptied here, the list holds only what the
  // test itself causes.
  asked = []
  // Vitest calls a function returned by `beforeEach` as the clean-up after the test.
  return () => useConversationStore.getState().remove('pets', chat.id)
})

const idle = () => vi.waitFor(() => expect(isRunning(chat.store.getState())).toBe(false))

/** Says it, and presses Enter in the dialog that may follow: the address that stood there, if any did. */
async function say(words: string): Promise<string> {
  // `asked` can hold earlier requests, so it is growth that counts: from 0 to 1 with no dialog
  // open means that the sentence went to the model.
  const before = asked.length
  chat.send(words)
  // Throwing makes `waitFor` try again, until either the dialog is open or the model has been
  // asked. An open dialog wins when both are true.
  const seen = await vi.waitFor(() => {
    const { request } = useRunHostChooser.getState()
    if (!request && asked.length === before) throw new Error(`Nothing has come of "${words}".`)
    return request
  })
  // An offered address is accepted as it stands. An empty one becomes null, which starts no run;
  // that is why 'which?' below expects none.
  useRunHostChooser.getState().finish(seen?.initialUrl || null)
  await idle()
  return seen ? seen.initialUrl.replace(/https:..(\w+).*/, '$1') || 'which?' : 'model'
}

/**
 * The keys are what `say` returns. Under 'which?' the dialog opens without an address, and under
 * 'model' it doesn't open, because the sentence sets a condition, asks something, forbids the run
 * or wants other steps.
 */
const said: Record<string, string[]> = {
  staging: [
    ...[
      'Run it on staging',
      'Yes, run it again against the staging server, please',
      'Run the test on staging 2 times',
    ],
    ...['Führ ihn auf Staging aus', 'Nein, bitte auf Staging starten', '在预发布环境上运行测试'],
  ],
  api: ['Run it on production', 'Lass den Test auf Produktion laufen', '在生产环境运行'],
  'which?': ['Run it', 'Run it, not on production', 'Führ ihn nochmal aus', '再跑一遍'],
  model: [
    ...[
      'Run it but skip the delete',
      'Run it without deleting anything',
      "Run it on staging, but don't delete the pet",
    ],
    ...['Run the test and leave out the last step', 'Run it on Friday', 'Run it when the server is up'],
    ...[
      "Don't run it on production",
      'Should I run it on production?',
      'If staging is down, run it on production',
    ],
    ...[
      'Führ ihn aus, aber behalte das Tier',
      'Starte den Test ohne das Löschen',
      'Führ ihn nicht auf Produktion aus',
    ],
    ...[
      'Starte den Test auf Produktion, falls Staging nicht geht',
      'Führ ihn nur bis zum zweiten Schritt aus',
    ],
    ...[
      '运行测试，但是不要删除',
      '跑一遍，但跳过最后一步',
      '不要在生产环境上运行',
      '如果预发布环境正常就运行测试',
    ],
  ],
}

// Makes one case of each sentence, such as ['Run it', 'which?'], and each case gets a new
// conversation from `beforeEach`.
test.each(Object.entries(said).flatMap(([outcome, all]) => all.map((words) => [words, outcome])))(
  '"%s": %s',
  async (words, outcome) => {
    expect(await say(words)).toBe(outcome)
    // 'which?' and 'model' have no entry here, so `server` is undefined and the next check demands
    // that nothing was run.
    const server = { staging: 'https://staging.pets.test', api: 'https://api.pets.test' }[outcome]
    expect(runs.map((run) => run.server)).toEqual(server ? [server] : [])
  },
)

test('whoever was overheard by the model reads what the test still does', async () => {
  await say('Run it but skip the delete')
  // The fake model returned the plan unchanged although the delete was to be skipped, so the
  // answer has to name all three steps as still running.
  expect(chat.store.getState().messages.at(-1)!.content).toContain(
    'still runs: POST /pets, GET /pets/{id}, DELETE',
  )
})

test('what a change drops is said, and comes back', async () => {
  // Looks in the store on every call, since a changed plan shows only in the current messages. An
  // object kept from before would make the waits below pointless.
  const card = () =>
    chat.store
      .getState()
      .messages.flatMap(({ cards = [] }) => cards)
      .find(({ type }) => type === 'scenario-plan')
  const refs = () => (card() as { steps: { ref: string }[] }).steps.map(({ ref }) => ref)
  const all = refs()
  // The model now answers with the first step alone, which drops the other two whatever the
  // sentence asks for.
  next = { ...plan, steps: [create] }
  chat.send('Run it, but check the name of the pet')
  await vi.waitFor(() => expect(refs()).toEqual(['POST /pets']))
  await idle()
  const { content, actions = [] } = chat.store.getState().messages.at(-1)!
  expect(content).toContain('No longer part of it: GET /pets/{id}, DELETE /pets/{id}')
  chat.doMessageAction(actions.find(({ id }) => id.startsWith('restore'))!.id)
  await vi.waitFor(() => expect(refs()).toEqual(all))
  // The sentence began with 'Run it', yet neither the changed plan nor the restored one was run.
  expect(runs).toEqual([])
})

test('a run knows what came with an imported request, and asks for nothing of it', async () => {
  const own = { scope: 'collection', enabled: true, secret: true, serverId: homeOfDocument('pets') } as const
  const password = { ...own, id: 'p', name: 'pets.password', value: 'hunter2-x' }
  // Same name, other document: the run has to take the value that belongs to 'pets', though both
  // variables are in the store.
  const foreign = { ...password, id: 'o', value: 'other-x', serverId: homeOfDocument('cats') }
  useVariablesStore.setState({ variables: [password, foreign] })
  const body = { name: 'Rex', password: '{{pets.password}}' }
  next = { name: 'Sign in', steps: [{ ref: 'POST /pets', request: { values: { body } } }] }
  chat.scenarios.planScenario('Sign in')
  // `idle` alone could pass before the planning has begun. Once `asked` is no longer empty, the
  // work is known to be under way.
  await vi.waitFor(() => expect(asked).not.toHaveLength(0))
  await idle()
  await say('Run it on staging')
  await vi.waitFor(() => expect(runs).toHaveLength(1))
  expect(runs[0]!.scenario.variables).toMatchObject({ 'pets.password': 'hunter2-x' })
  // The value goes along with the run but must stand nowhere in the messages, cards included.
  expect(JSON.stringify(chat.store.getState().messages)).not.toContain('hunter2-x')
})

/**
 * Waits for the dialog and leaves it open, unlike `say`, so the test decides how to finish it and
 * can change things meanwhile.
 */
const whereTo = () =>
  vi.waitFor(() => {
    const { request } = useRunHostChooser.getState()
    expect(request).toBeTruthy()
    return request!
  })

test('a test goes where its user has sent it last, and nowhere once its document has changed', async () => {
  chat.send('Run it on staging')
  await whereTo()
  // Staging was asked for, but the user picks another server in the dialog. That choice is what
  // the rerun must offer.
  useRunHostChooser.getState().finish('https://eu-1.pets.test')
  await idle()
  const [run] = cardsOf(chat.store.getState().messages, 'scenario-run')
  chat.scenarios.onCard['scenario-run']!(run!, 'rerun')
  const { initialUrl } = await whereTo()
  // The document changes while the dialog is open: '/pets/{id}' becomes '/cats/{id}', so two steps
  // of the plan name operations that are gone.
  useDocumentStore.setState(({ documents: [pets] }) => ({
    documents: [{ ...pets!, value: value.replace('/pets/{id}', '/cats/{id}') }],
  }))
  useRunHostChooser.getState().finish(initialUrl)
  await idle()
  // The rerun offered the address used last, but after the change it sent nothing, so `runs` still
  // holds only the first run.
  expect([initialUrl, runs.map(({ server }) => server)]).toEqual([
    'https://eu-1.pets.test',
    ['https://eu-1.pets.test'],
  ])
})

test('what was typed for a test, or came with its document, is told by none of its traces', async () => {
  const own = { scope: 'collection', enabled: true, serverId: homeOfDocument('pets') } as const
  useVariablesStore.setState({ variables: [{ ...own, id: 'o', name: 'pets.owner', value: 'Ann Miller' }] })
  const first = chat.scenarios.latestPlanCardId()
  // The owner is known from the variables of the document. No variable holds the password, so a
  // form asks for it.
  const body = { name: '{{pets.owner}}', password: '{{password}}' }
  next = { name: 'Sign in', steps: [{ ref: 'POST /pets', request: { values: { body } } }] }
  chat.scenarios.planScenario('Sign in')
  // There is a plan already, so the new one is recognised by an id other than the first.
  await vi.waitFor(() => expect(chat.scenarios.latestPlanCardId()).not.toBe(first))
  await idle()
  const [form] = cardsOf(chat.store.getState().messages, 'data-form').slice(-1)
  chat.scenarios.onCard['data-form']!(form!, { password: 'sesame' })
  const step = { index: 0, ref: 'POST /pets', name: 'Sign in', status: 'failed' }
  const response = { status: 400, headers: {}, text: 'sesame', body: { echo: 'sesame' } }
  const summary = { total: 1, passed: 0, failed: 1, errors: 0, skipped: 0, passRate: 0, durationMs: 1 }
  // The report repeats both values on purpose, in the error and, for the typed one, in the text
  // and body of the response.
  const steps = [{ ...step, error: 'Ann Miller has another password than sesame.', response }]
  const report = { name: 'Sign in', status: 'failed', summary, variables: {}, steps }
  // Replaces `run` alone and keeps the other members of the bridge. `beforeEach` sets up a new
  // bridge for the next test.
  Object.assign(window.scenarioApi!, { run: async () => ({ success: true, report }) })
  await say('Run it on staging')
  const { messages } = chat.store.getState()
  expect(cardsOf(messages, 'scenario-report')).toMatchObject([
    { digest: expect.stringContaining('•••••• has another password than ••••••.') },
  ])
  expect(JSON.stringify(messages)).not.toContain('sesame')
})

test('of two tests each has its own values, settings, runs and reports', async () => {
  const { onCard, latestPlanCardId, planScenario, testData } = chat.scenarios
  const first = latestPlanCardId()!
  // Gives the first plan two iterations, which must still be there after its other setting has
  // been changed below.
  await say('Run the test on staging 2 times')
  next = { ...plan, name: 'Cats', data: [{ city: 'Ghent' }, { city: 'Riga' }] }
  planScenario('Try the cats')
  await vi.waitFor(() => expect(latestPlanCardId()).not.toBe(first))
  await idle()
  const cards = () => chat.store.getState().messages.flatMap(({ cards = [] }) => cards)
  const card = () =>
    cardsOf(chat.store.getState().messages, 'scenario-plan').find(({ cardId }) => cardId === first)!

  // The form names the first plan, although the second is the latest by now, so its values must
  // not land with the latest.
  const form = { type: 'data-form', cardId: 'f', planCardId: first, fields: [] } as const
  // Two forms one after the other: the second brings only a name, and the city from the first has
  // to survive it.
  for (const values of [{ city: 'Ghent' }, { name: 'Rex' }] as Record<string, string>[])
    onCard['data-form']!({ ...form, fields: [] }, values)
  expect(testData.getState()[first]).toMatchObject({ city: 'Ghent', name: 'Rex' })
  // Read before the click, since `card()` would give the changed value afterwards.
  const { stopOnFailure } = card()
  onCard['scenario-plan']!(card(), 'toggle-stop')
  await vi.waitFor(() => expect(card()).toMatchObject({ stopOnFailure: !stopOnFailure, iterations: 2 }))

  // A plan holds the rows of its table.
  const columns = [{ key: 'city' }]
  const table = { type: 'data-table', cardId: 't', columns, rows: [['Ghent'], ['Riga']] } as const
  // Hands over the table as it was and as corrected. The plan with the rows Ghent and Riga must
  // then hold Ghent and Rome.
  onCard['data-table']!(
    { ...table, columns, rows: [['Ghent'], ['Riga']] },
    { columns, rows: [['Ghent'], ['Rome']] },
  )
  await vi.waitFor(() =>
    expect(chat.scenarios.planOf(latestPlanCardId()!)?.data).toEqual([{ city: 'Ghent' }, { city: 'Rome' }]),
  )

  // Forgets the run from the beginning of the test, so that the one run expected below also proves
  // that the dialog finished with null sent nothing.
  runs = []
  const run = cardsOf(chat.store.getState().messages, 'scenario-run')[0]!
  onCard['scenario-run']!(run, 'rerun')
  await whereTo()
  useRunHostChooser.getState().finish(null)
  await idle()
  // Both reports are made from the run card and so keep its plan, the first one. Their ids tell
  // them apart.
  const reports = ['old', 'new'].map((cardId) => ({ ...run, type: 'scenario-report', cardId }) as never)
  chat.append('', reports)
  onCard['scenario-report']!(reports[0]!, 'show')
  expect(chat.stage.getState().scenarioPreview).toEqual({ kind: 'report', cardId: 'old' })
  onCard['scenario-report']!(reports[0]!, 'rerun')
  const { initialUrl } = await whereTo()
  // Nothing but the run is called off with it.
  let answer = (_: object) => {}
  Object.assign(window.scenarioApi!, {
    run: ({ scenario }: { scenario: ScenarioDefinition }) => {
      runs.push({ scenario })
      // The run stays open until `answer` is called, which gives the test time to cancel it
      // halfway.
      return new Promise((done) => (answer = done))
    },
  })
  useRunHostChooser.getState().finish(initialUrl)
  await vi.waitFor(() => expect(runs).toMatchObject([{ scenario: { name: 'Pets' } }]))
  let other: AbortSignal | undefined
  // Work of another kind in the same conversation, which ends only when its own signal is aborted.
  void chat.run('request', (signal) => {
    other = signal
    return new Promise<void>((done) => signal.addEventListener('abort', () => done()))
  })
  onCard['scenario-run']!(cardsOf(chat.store.getState().messages, 'scenario-run').at(-1)!, 'cancel')
  // The fake `cancel` does nothing to the pending promise, so the run has to be answered by hand
  // before it can end.
  answer({ success: false, error: 'Stopped.' })
  await vi.waitFor(() => expect(isRunning(chat.store.getState(), 'scenario')).toBe(false))
  expect(other?.aborted).toBe(false)
  // Ends the other work too, whose promise would otherwise stay pending.
  chat.stop()
  expect(cards().length).toBeGreaterThan(0)
})
