/*
 * Holds the same long conversation with several played models in up to three languages, and checks
 * after each sentence that the page and the document show what was asked for. Every turn is typed
 * into the chat, then a snapshot of document and page is taken again and again until the outcome
 * listed for that turn is true. The turns of a conversation share one document, so each outcome
 * presupposes the ones before it. At the end the sizes of the recorded requests are held against a
 * limit.
 */
import { load } from 'js-yaml'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { documentStoreOf } from '../document-store'
import { connectModel, type Player, startModel } from '../servers/model'
import { sharedApp } from '../shared-app'
import { goodModel, mediocreModel, modelWithRoom } from './played-model'
import { type Meaning, type Spoken, turns } from './turns'

const app = sharedApp('/spec')
let model: Awaited<ReturnType<typeof startModel>>
beforeAll(async () => {
  model = await startModel()
})
afterAll(() => model.close())

/**
 * Kept small so that the turns add what they need. The appointments and mechanics have to be there
 * from the start, because later sentences refer to them.
 */
const shop = `openapi: 3.2.0
info: { title: Repair shop, version: "1" }
paths:
  /appointments:
    get: { summary: List appointments, responses: { 200: { description: All } } }
    post: { summary: Book an appointment, responses: { 201: { description: Booked } } }
  /mechanics:
    get: { summary: List mechanics, responses: { 200: { description: All } } }
`
interface Shown {
  text: string
  title: string
  /** All operations, as "GET /pets", with what the document says of them. */
  operations: Record<string, { summary?: string; deprecated?: boolean }>
  /** Of all proposals, in the order of the conversation. */
  proposals: Record<string, string>
  tools: string[]
  /** The operations that the last list shows. */
  listed: string[]
  theme?: string
  last: string
}

/**
 * Joins two sources: the text of the document, parsed for title and operations, and the page, for
 * cards, list, theme and last bubble. An entry get under /repairs becomes the key "GET /repairs".
 */
async function lookAt(page: Page, text: string): Promise<Shown> {
  const { info, paths } = load(text) as { info: { title: string }; paths: Record<string, object> }
  const operations = Object.entries(paths).flatMap(([path, item]) =>
    Object.entries(item).map(([method, operation]) => [`${method.toUpperCase()} ${path}`, operation]),
  )
  // This function runs in the browser. It can use nothing from outside itself and may return only
  // plain data, hence pairs of heading and status in place of elements.
  const seen = await page.evaluate(() => {
    const cards = [...document.querySelectorAll<HTMLElement>('.kr-card[data-status]')]
    const nameOf = (card: Element) => card.querySelector('h3')?.textContent ?? ''
    const lists = [...document.querySelectorAll('.kr-card')].filter((card) =>
      card.querySelector('.kr-card-operations'),
    )
    return {
      cards: cards.map((card) => [nameOf(card), card.dataset.status!] as const),
      listed: [...(lists.at(-1)?.querySelectorAll('li') ?? [])].map((row) => row.textContent),
      theme: document.documentElement.dataset.theme,
      last: [...document.querySelectorAll('.kr-chat-bubble')].at(-1)?.textContent ?? '',
    }
  })
  // Tells the cards by status alone: a tool card counts as one while it waits or after it is
  // denied. With another status its heading would stand among the proposals.
  const isTool = (status: string) => ['awaiting', 'denied'].includes(status)
  // Where two cards have the same heading, the status of the later one remains.
  return {
    text,
    title: info.title,
    operations: Object.fromEntries(operations),
    proposals: Object.fromEntries(seen.cards.filter(([, status]) => !isTool(status))),
    tools: seen.cards.map(([, status]) => status).filter(isTool),
    listed: seen.listed,
    theme: seen.theme,
    last: seen.last,
  }
}

/** What is to be seen after each turn: what was asked for, and nothing else. */
const outcomes: Record<Meaning, (shown: Shown) => unknown> = {
  // A proposal alone must not reach the document, so the operation has to be absent while the card
  // is pending.
  addRepairs: ({ proposals, operations }) =>
    proposals['Add repairs'] === 'pending' && !operations['GET /repairs'],
  applyThat: ({ operations }) => operations['GET /repairs'] && operations['POST /repairs'],
  getRepair: ({ proposals }) => proposals['Add GET /repairs/{id}'] === 'pending',
  looksGood: ({ operations }) => operations['GET /repairs/{id}'],
  newestFirst: ({ proposals }) => proposals['Describe the repairs'] === 'pending',
  // POST /repairs is checked as well, because one model sends the whole path anew without it. Only
  // the summary may change.
  takeIt: ({ operations }) =>
    operations['GET /repairs']!.summary === 'Newest first' && operations['POST /repairs'],
  cancel: ({ proposals }) => proposals['Cancel an appointment'] === 'pending',
  // A question in between is answered and leaves the waiting proposal as it was.
  conflict: ({ last, proposals }) =>
    last.includes('a conflict with') && proposals['Cancel an appointment'] === 'pending',
  doThat: ({ operations }) => operations['POST /appointments/{id}/cancel'],
  // Taking a change back removes it from the document and makes its card pending again.
  undo: ({ operations, proposals }) =>
    !operations['POST /appointments/{id}/cancel'] && proposals['Cancel an appointment'] === 'pending',
  showAll: ({ listed }) => listed.length > 3,
  third: ({ proposals }) => proposals['Deprecate it'] === 'pending',
  // Exactly the operation in the third row may be deprecated. Whitespace is dropped on both sides,
  // so "GET /mechanics" is looked for as "GET/mechanics". The third row exists because showAll has
  // asked for more than three.
  fine: ({ operations, listed }) =>
    Object.entries(operations).every(
      ([ref, { deprecated }]) =>
        Boolean(deprecated) === listed[2]!.replace(/\s+/g, '').includes(ref.replace(' ', '')),
    ),
  // The theme must still be light while the card waits; the switch belongs to the next turn.
  dark: ({ tools, theme }) => tools.at(-1) === 'awaiting' && theme === 'light',
  goAhead: ({ theme }) => theme === 'dark',
  customers: ({ last }) => last.includes('One question'),
  staff: ({ proposals }) => proposals['Add customers'] === 'pending',
  // One model does not say what it replaces, and the old card has to be superseded all the same.
  rename: ({ proposals }) =>
    proposals['Add customers'] === 'superseded' && proposals['Add clients'] === 'pending',
  takeClients: ({ operations }) => operations['GET /clients'] && !operations['GET /customers'],
  // The comment is what the user added while the model was thinking. It has to survive here and
  // again when the change is applied.
  mechanics: ({ proposals, text }) =>
    proposals['Describe mechanics'] === 'pending' && text.includes('# mine'),
  great: ({ operations, text }) =>
    operations['GET /mechanics']!.summary === 'Everybody who repairs' && text.includes('# mine'),
  both: ({ proposals }) =>
    proposals['Name it Bikes'] === 'pending' && proposals['Add POST /mechanics'] === 'pending',
  bothPlease: ({ title, operations }) => title === 'Bikes' && operations['POST /mechanics'],
  oldName: ({ proposals, title }) => proposals['Give the name back'] === 'pending' && title === 'Bikes',
  yes: ({ title }) => title === 'Repair shop',
  remove: ({ proposals }) => proposals['No more list'] === 'pending',
  // It hears first what would go.
  sure: ({ operations }) => operations['GET /appointments'],
  // The post under the same path has to stay, since only the list was given up.
  really: ({ operations }) => !operations['GET /appointments'] && operations['POST /appointments'],
  tenant: ({ tools }) => tools.at(-1) === 'awaiting',
  noThanks: ({ tools }) => tools.at(-1) === 'denied',
}

/**
 * The room of the small model equals the limit that the end of the test sets for all of them.
 */
const models = { good: goodModel, mediocre: mediocreModel, small: modelWithRoom(16_000) }
const languages: Spoken[] = ['en', 'de', 'ja']
/**
 * Three models in three languages make nine conversations; the tightest room is tried in English
 * only, which makes ten.
 */
const conversations: [string, Spoken, Player][] = [
  ...Object.entries(models).flatMap(([name, play]) =>
    languages.map((language): [string, Spoken, Player] => [name, language, play]),
  ),
  ['very small', 'en', modelWithRoom(8000)],
]

test.each(conversations)('a %s model and its user understand each other in %s', async (_, language, play) => {
  const { page } = app
  const store = await documentStoreOf(page)
  await store.call('importText', 'shop.yaml', shop)
  const { id } = (await store.state()).documents[0]!
  await connectModel(page, model)
  model.play(play)
  // Fetches the document anew at each call, so that polling sees the latest text.
  const look = async () => lookAt(page, (await store.state()).documents[0]!.value)
  const field = await page.waitForSelector('.kr-composer textarea')
  for (const [meaning, said] of Object.entries(turns) as [Meaning, (typeof turns)[Meaning]][]) {
    // Counted before the sentence is sent, as the model serves all conversations and its record
    // may already hold requests.
    const before = model.requests.length
    await field!.type(said[language])
    await page.keyboard.press('Enter')
    if (meaning === 'mechanics') {
      // The reply to this turn is held back. The edit must come after the request has reached the
      // model, or the proposal would already be based on the edited text. Without the release
      // below, the turn would never end.
      await expect.poll(() => model.requests.length).toBeGreaterThan(before)
      await store.call('update', id, `${(await store.state()).documents[0]!.value}# mine\n`)
      model.release()
    }
    // Polled, because the reply, the cards and the document change some time after Enter. The
    // message names the turn and the sentence in case the outcome fails to come.
    await expect
      .poll(async () => Boolean(outcomes[meaning](await look())), {
        message: `${meaning}: ${said[language]}`,
      })
      .toBe(true)
    // No question is open any more, in the window or at the model.
    await page.waitForFunction(() => !document.querySelector('.kr-chat-progress .kr-spinner'))
  }
  // The same estimate as in the played models, four characters to a token: 40,000 characters count
  // as 10,000.
  const sizes = model.requests.map(({ body }) =>
    Math.round(JSON.stringify([body.messages, body.tools]).length / 4),
  )
  // Holds for the models without a limit too, so a request that grows with the conversation is
  // noticed even where nobody refuses it.
  expect(Math.max(...sizes)).toBeLessThan(16_000)
})
