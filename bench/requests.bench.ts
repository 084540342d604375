import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'puppeteer-core'
import { openApp } from '../e2e/app'
import { documentStoreOf } from '../e2e/document-store'
import type { ProtocolSendOptions } from '../src/bridge/services/protocol'
import { RequestEngine } from '../src/host/protocol/request-engine'
import { type Figure, median } from './frame'
import { pause } from './freezes'
import { startSmallServer } from './small-server'

const scripts = { after: 'pm.test("ok", () => pm.response.to.have.status(200))' }

/** What engine, host and page add to a small request. */
export async function run(): Promise<Figure[]> {
  const server = await startSmallServer()
  const { url: serverUrl, bareRequest } = server
  const engine = new RequestEngine(resolve(import.meta.dirname, '../build/engine/main.js'))

  const send = async (options: Partial<ProtocolSendOptions> = {}) => {
    const target = { path: '/', method: 'GET' }
    const order = { spec: {}, sessionId: '', serverUrl, target, network: {}, ...options }
    const answer = await engine.send(order, new AbortController().signal, () => {})
    if (!answer.success) throw new Error(answer.error)
  }
  try {
    await bareRequest()
    const baseline = await median(bareRequest, 200)
    const first = await median(() => send(), 1)
    const later = await median(() => send(), 200)
    const firstScript = await median(() => send({ scripts }), 1)
    // A process is ready for the next script a moment after the last.
    await pause(3000)
    const laterScript = await median(() => send({ scripts }), 1)
    await pause(3000)
    const ten = Array.from({ length: 10 })
    const row = async () => {
      for (const _ of ten) await send({ scripts })
    }
    const inRow = (await median(row, 1)) / ten.length
    await pause(3000)
    const atOnce = await median(() => Promise.all(ten.map(() => send({ scripts }))), 1)
    const plainAtOnce = await median(() => Promise.all(ten.map(() => send())), 20)
    const bareAtOnce = await median(() => Promise.all(ten.map(() => bareRequest())), 20)
    const fromPage = await timesFromPage(serverUrl)
    return [
      { name: 'a bare request of Node', ms: baseline },
      { name: 'the same through the engine', ms: later, ratio: later / baseline },
      { name: 'the same from the page', ms: fromPage.one, ratio: fromPage.one / baseline },
      { name: 'the first one of a program, which starts the engine', ms: first, ratio: first / baseline },
      { name: 'in the window, from the first click on Send to the answer', ms: fromPage.firstClick },
      { name: 'the same with another request', ms: fromPage.nextClick },
      { name: 'the same with the first script', ms: fromPage.firstScript },
      { name: 'with a script of a program, the first time', ms: firstScript, ratio: firstScript / baseline },
      { name: 'with a script', ms: laterScript, ratio: laterScript / baseline },
      { name: 'with a script, each of ten in a row', ms: inRow, ratio: inRow / baseline },
      { name: 'ten bare requests at once', ms: bareAtOnce },
      { name: 'ten at once through the engine', ms: plainAtOnce, ratio: plainAtOnce / bareAtOnce },
      { name: 'ten at once from the page', ms: fromPage.ten, ratio: fromPage.ten / bareAtOnce },
      { name: 'ten at once with a script', ms: atOnce, ratio: atOnce / bareAtOnce },
    ]
  } finally {
    engine.end()
    await server.close()
  }
}

/** The way of a request that somebody sends in the window: through the bridge, the host and the engine, and back. */
async function timesFromPage(serverUrl: string) {
  const { page, home, quit } = await openApp()
  const clicks = await timesOfClicks(page, home, serverUrl)
  const times = await page.evaluate(async (url) => {
    const send = () =>
      window.protocolApi!.send({
        spec: {},
        sessionId: '',
        serverUrl: url,
        target: { path: '/', method: 'GET' },
      })
    const medianOf = async (work: () => Promise<unknown>, rounds: number) => {
      const times: number[] = []
      for (let round = 0; round < rounds; round++) {
        const began = performance.now()
        await work()
        times.push(performance.now() - began)
      }
      return times.sort((a, b) => a - b)[Math.floor(rounds / 2)]!
    }
    await send()
    const one = await medianOf(send, 200)
    return { one, ten: await medianOf(() => Promise.all(Array.from({ length: 10 }, send)), 20) }
  }, serverUrl)
  await quit()
  return { ...times, ...clicks }
}

/** Opens requests of a document, looks at each for a second, as people at least do, and sends it. */
async function timesOfClicks(page: Page, home: string, url: string) {
  const file = join(home, 'small.json')
  const get = (summary: string) => ({ get: { tags: ['All'], summary } })
  const paths = { '/1': get('First'), '/2': get('Second'), '/3': get('Third') }
  writeFileSync(file, JSON.stringify({ openapi: '3.1.0', info: {}, servers: [{ url }], paths }))
  await (await documentStoreOf(page)).call('openPaths', [file])
  await page.evaluate(() => {
    location.hash = '#/test'
  })
  const open = (name: string) => page.locator(`[role=treeitem] ::-p-text(${name})`).click()
  const send = async () => {
    await pause(1000)
    const button = await page.waitForSelector('::-p-aria([name="Send"][role="button"])')
    return button!.evaluate(async (element) => {
      const began = performance.now()
      ;(element as HTMLElement).click()
      while (!document.querySelector('.kr-response-status')) await new Promise(requestAnimationFrame)
      return performance.now() - began
    })
  }
  await open('All')
  await open('First')
  const firstClick = await send()
  await open('Second')
  const nextClick = await send()
  await open('Third')
  await page.locator('[role=tab] ::-p-text(Scripts)').click()
  await page.locator('.kr-script-editor .monaco-editor').click()
  await page.keyboard.type('console.log(1);')
  return { firstClick, nextClick, firstScript: await send() }
}
