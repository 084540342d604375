import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { openApp, temporaryHome } from '../e2e/app'
import { documentStoreOf } from '../e2e/document-store'
import { createScratchRequest } from '../src/request/model/scratch-request'
import type { Figure } from './frame'
import { pause } from './freezes'
import { keyTasksDuring } from './key-tasks'

const folders = {
  'a new data folder': { documents: 1, requests: 1, conversations: 0, designs: 0 },
  'one after a year': { documents: 150, requests: 3000, conversations: 500, designs: 40 },
}
type Amount = (typeof folders)[keyof typeof folders]
/** Documents with quick requests. */
const busy = 10
const rounds = 3
const address = '::-p-aria([name="Request URL"][role="textbox"])'

/** What the user has made in a year must be felt neither at the start nor at a key press. */
export async function run(): Promise<Figure[]> {
  const homes = new Map<string, string>()
  for (const [name, amount] of Object.entries(folders)) homes.set(name, await fill(amount))
  const starts = new Map<string, number[]>()
  const keys = new Map<string, number>()
  for (let round = 0; round < rounds; round++) {
    for (const [name, home] of homes) {
      const began = Date.now()
      const app = await openApp({ home })
      const request = await app.page.waitForSelector('[role=treeitem] ::-p-text(Request 0)')
      starts.set(name, [...(starts.get(name) ?? []), Date.now() - began])
      await request!.click()
      if (round === 0) keys.set(name, await typing(app.page))
      await app.quit()
    }
  }
  const fastest = (name: string) => Math.min(...starts.get(name)!)
  const [small] = homes.keys()
  return [...homes.keys()].flatMap((name) => [
    { name: `start with ${name}`, ms: fastest(name), ratio: fastest(name) / fastest(small!) },
    {
      name: `a key in a request of ${name}`,
      ms: keys.get(name)!,
      ratio: keys.get(name)! / keys.get(small!)!,
    },
  ])
}

async function typing(page: Page): Promise<number> {
  await page.locator(address).click()
  const times = await keyTasksDuring(page, async () => {
    for (let key = 0; key < 30; key++) {
      await page.keyboard.type('a')
      // The pauses in which something is written are what counts.
      await pause(300)
    }
  })
  return times[times.length >> 1]!
}

async function fill({ documents, requests, conversations, designs }: Amount): Promise<string> {
  const home = temporaryHome()
  const folder = join(home, 'apis')
  mkdirSync(folder)
  const paths = Array.from({ length: documents }, (_, index) => join(folder, `${index}.json`))
  for (const path of paths) writeFileSync(path, documentText())
  const app = await openApp({ home })
  const store = await documentStoreOf(app.page)
  await store.call('openPaths', paths)
  const ids = (await store.state()).documents.map(({ id }) => id)
  const records: [string, unknown][] = Array.from({ length: requests }, (_, index) => {
    const documentId = ids[index % Math.min(busy, documents)]!
    const request = createScratchRequest(documentId, 'http', {
      now: index,
      labels: { summary: `Request ${index}` },
    })
    request.request.scripts!.after = 'pm.test("ok", () => pm.response.to.have.status(200))\n'.repeat(20)
    return [`${documentId}/quick/${request.id}`, { ...request, saved: true }]
  })
  const column = { type: 'string', primaryKey: false, nullable: true, unique: false, description: '' }
  const columns = Array.from({ length: 20 }, (_, index) => ({ ...column, name: `column_${index}` }))
  const tables = Array.from({ length: 30 }, (_, index) => ({
    name: `table_${index}`,
    description: '',
    columns,
    indexes: [],
  }))
  const plan = { version: 1, summary: '', assumptions: [], tables }
  const design = { plan, baseline: plan, updatedAt: new Date().toISOString(), sourceFingerprint: '' }
  for (let index = 0; index < designs; index++) records.push([`${ids[index]}/design/mysql`, design])
  const session = { updatedAt: 1, messages: [{ role: 'user', content: 'Add pets. '.repeat(2000) }] }
  const said = Array.from({ length: conversations }, (_, index) => [
    `${ids[index % documents]}:chat:${index}`,
    session,
  ])
  await app.page.evaluate(
    async (values, sessions) => {
      const written = values.map(([key, value]) => ({ key: `${key}`, value, revision: 'year.1' }))
      await window.recordsApi!.write(written)
      await window.chatSessionsApi!.patch({ upserts: Object.fromEntries(sessions), removed: [] })
      location.hash = '#/test'
    },
    records,
    said,
  )
  await store.call('select', ids[0]!)
  await pause(2000)
  await app.quit()
  return home
}

/** Half a megabyte. */
function documentText(): string {
  const operation = {
    tags: ['All'],
    summary: 'List',
    description: 'Lists them. '.repeat(40),
    responses: { 200: {} },
  }
  const paths = Object.fromEntries(
    Array.from({ length: 800 }, (_, index) => [`/things/${index}`, { get: operation }]),
  )
  return JSON.stringify({ openapi: '3.1.0', info: { title: 'Things', version: '1' }, paths })
}
