import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { dump } from 'js-yaml'
import type { Page } from 'puppeteer-core'
import { openApp, temporaryHome } from '../e2e/app'
import { documentStoreOf } from '../e2e/document-store'
import type { Figure } from './frame'
import { freezesDuring, pause } from './freezes'
import { hugeDocument, largeDocument } from './large-document'
import { pageMemory } from './page-memory'

/** An unpacked release of another version, which then opens the same documents in turn with ours. */
const other = process.env.KORRINDAL_AGAINST
const patience = 180_000
const rounds = 2

/** Opening and saving documents of 13 and 100 MB: how long the page stands still, and how much memory it takes. */
export async function run(): Promise<Figure[]> {
  const path = join(temporaryHome(), 'document')
  const documents = {
    '13 MB of JSON': largeDocument,
    '100 MB of minified JSON': () => JSON.stringify(hugeDocument(14)),
    '100 MB of YAML': () => dump(hugeDocument(10), { noRefs: true, lineWidth: -1 }),
  }
  const versions = {
    'the longest freeze': undefined,
    ...(other && { 'the same in the other version': other }),
  }
  const figures: Figure[] = []
  for (const [name, write] of Object.entries(documents)) {
    const text = write()
    const runs: { version: string; result: Awaited<ReturnType<typeof open>> }[] = []
    for (let round = 0; round < rounds; round++) {
      for (const [version, program] of Object.entries(versions)) {
        writeFileSync(path, text)
        runs.push({ version, result: await open(path, program) })
      }
    }
    const copy = Math.min(...runs.map(({ result }) => result.copy))
    figures.push({ name: `${name}: one more copy of the text (the measure)`, ms: copy, ratio: 1 })
    for (const version of Object.keys(versions)) {
      const own = runs.filter((run) => run.version === version).map(({ result }) => result)
      const { freezes, shown, saving, memory } = own.sort((a, b) => a.freezes[0]! - b.freezes[0]!)[0]!
      const [longest = 0, next = 0] = freezes
      figures.push({
        name: `${name}: ${version}`,
        ms: longest,
        ratio: longest / copy,
        note: `then ${next.toFixed(0)} ms; while it is saved ${saving.toFixed(0)} ms; there after ${(shown / 1000).toFixed(1)} s; ${memory}`,
      })
    }
  }
  return figures
}

async function open(path: string, program?: string) {
  const { page, process: host, quit } = await openApp({ program })
  const documents = await documentStoreOf(page)
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await pause(2000)
  let shown = 0
  const freezes = await freezesDuring(page, async () => {
    const began = performance.now()
    void documents.call('openPaths', [path])
    await page.waitForSelector('.kre-oas-root[aria-busy=false] .kre-oas-operation', { timeout: patience })
    shown = performance.now() - began
  })
  const held = await pageMemory(page)
  const peak = peakOf(host.pid!)
  const copy = await copyText(page)
  const id = await page.evaluate(() => (window as unknown as WithStore).documentStore.getState().activeId!)
  await documents.type(id, ' ')
  await pause(5000)
  const [saving = 0] = await freezesDuring(page, () => documents.call('save', id))
  await documents.call('remove', id)
  await page.evaluate(() => {
    location.hash = '#/'
  })
  await pause(3000)
  const left = await pageMemory(page)
  await quit()
  const memory = `memory ${held} MB in the page, ${left} MB once it is closed, at most ${peak} MB in the host`
  return { shown, copy, freezes, saving, memory }
}

type WithStore = {
  documentStore: { getState(): { activeId: string | null; documents: { value: string }[] } }
}

/** What a page pays that wants a text in one piece. New memory takes its time, and on some machines a lot. */
async function copyText(page: Page): Promise<number> {
  const session = await page.createCDPSession()
  await session.send('Performance.enable')
  const threadTime = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ThreadTime')!.value * 1000
  }
  const before = await threadTime()
  await page.evaluate(() => {
    const [document] = (window as unknown as WithStore).documentStore.getState().documents
    // Put together at once, and copied when somebody looks into it.
    return `${document!.value} `.charCodeAt(1)
  })
  const after = await threadTime()
  await session.detach()
  return after - before
}

/** Only Linux tells. */
function peakOf(pid: number): number | string {
  try {
    const [, peak] = /VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))!
    return Math.round(Number(peak) / 1024)
  } catch {
    return 'unknown'
  }
}
