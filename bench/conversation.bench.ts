import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { openApp, temporaryHome } from '../e2e/app'
import { documentStoreOf } from '../e2e/document-store'
import { connectModel, startModel } from '../e2e/servers/model'
import { long } from '../src/chat/preview/samples'
import type { Figure } from './frame'
import { freezesDuring, pause } from './freezes'
import { keyTasksDuring } from './key-tasks'
import { largeDocument } from './large-document'
import { at, framesWhileScrolling } from './scrolling'

const writing = '.kr-composer textarea:enabled'

/** A long conversation about a large document, and the start of a program that keeps thousands of them. */
export async function run(): Promise<Figure[]> {
  const [few, many] = [await homeWith(0), await homeWith(2000)]
  // The fastest of each: other programs only ever make a start slower.
  let [none, all] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
  for (let round = 0; round < 7; round++) {
    none = Math.min(none, await startOf(few))
    all = Math.min(all, await startOf(many))
  }

  const empty = await openApp()
  await empty.page.evaluate(() => {
    location.hash = '#/spec'
  })
  await empty.page.waitForSelector(writing)
  await pause(3000)
  const baseline = median(await keysIn(empty.page))
  await empty.quit()

  const model = await startModel()
  const { page, quit } = await openApp({ home: many })
  await page.setViewport({ width: 1440, height: 900 })
  await page.waitForSelector(writing)
  await pause(3000)
  let frames: number[] = []
  const tasks = await freezesDuring(page, async () => {
    frames = await framesWhileScrolling(page, '.kr-chat-messages', 'up', Number.POSITIVE_INFINITY)
  })

  await connectModel(page, model, { content: '{"message":"Here it is.","cards":[]}', delayMs: 4000 })
  await page.type(writing, 'Which operations are missing?')
  await page.keyboard.press('Enter')
  const keys = await keysIn(page)
  await quit()
  model.close()
  return [
    { name: 'start until one can write, without conversations', ms: none, ratio: 1 },
    { name: 'start until one can write, with 2000 of them', ms: all, ratio: all / none },
    {
      name: 'a frame while 300 messages with cards scroll by (median)',
      ms: median(frames),
      note: `slowest of 20: ${at(frames, 0.95).toFixed(0)} ms; longest tasks: ${tasks.slice(0, 3).map(Math.round).join(', ')} ms`,
    },
    { name: 'longest task after a key in an empty application (median)', ms: baseline, ratio: 1 },
    {
      name: 'longest task after a key while an answer arrives (median)',
      ms: median(keys),
      ratio: median(keys) / baseline,
      note: `slowest of 20: ${at(keys, 0.95).toFixed(0)} ms; slowest: ${at(keys, 1).toFixed(0)} ms`,
    },
  ]
}

const median = (sorted: number[]) => at(sorted, 0.5)

/** Somebody writes a message for six seconds. */
async function keysIn(page: Page): Promise<number[]> {
  await page.focus(writing)
  return keyTasksDuring(page, async () => {
    for (let key = 0; key < 60; key++) {
      await page.keyboard.press('a')
      await pause(100)
    }
  })
}

/** A program with a document of 13 MB, 300 messages about it, and other conversations. */
async function homeWith(others: number): Promise<string> {
  const home = temporaryHome()
  const { page, quit } = await openApp({ home })
  const path = join(home, 'large.json')
  writeFileSync(path, largeDocument())
  const documents = await documentStoreOf(page)
  await documents.call('openPaths', [path])
  const { activeId } = await documents.state()
  const session = (messages: object[]) => ({
    updatedAt: Date.now(),
    messages,
    memory: { summary: '', turns: [] },
  })
  const store = (upserts: Record<string, unknown>) =>
    page.evaluate((sessions) => window.chatSessionsApi!.patch({ upserts: sessions, removed: [] }), upserts)
  await store({ [activeId!]: session(long()) })
  const short = session(long().slice(0, 24))
  for (let first = 0; first < others; first += 100) {
    const ids = Array.from({ length: 100 }, (_, index) => `${activeId}:chat:${first + index}`)
    await store(Object.fromEntries(ids.map((id) => [id, short])))
  }
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await page.waitForSelector(writing)
  await pause(2000)
  await quit()
  return home
}

async function startOf(home: string): Promise<number> {
  const began = Date.now()
  const { page, quit } = await openApp({ home })
  await page.waitForSelector(writing)
  const ms = Date.now() - began
  await quit()
  return ms
}
