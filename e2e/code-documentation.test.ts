/*
 * Plays both sides of one publication: an MCP client stands in for the coding agent, and a browser
 * for the person who reads. The agent's call makes documentation from an Express project and opens
 * it at a local address. The reader then publishes it from the page, confirms in a second window,
 * and later takes it back. The agent follows this through its status call, while the test's cloud
 * server holds what is public.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import puppeteer from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { needBrowser } from '../scripts/browser.mjs'
import { temporaryHome } from './app'
import { startCloud } from './servers/cloud'

const root = join(import.meta.dirname, '..')

/**
 * The picture's address is on another origin, so a page that loaded it would show up in the
 * origins collected below. The two routes are the two operations the answer must count.
 */
const code = `import express from 'express'
const app = express()
/**
 * All pets.
 *
 * ![](https://example.com/seen.png)
 */
app.get('/pets', (request, response) => response.json([{ name: 'Rex', age: 3 }]))
app.get('/pets/:id', (request, response) => response.json({ name: 'Rex', age: 3 }))
`

test('a coding agent opens the documentation of code, and only its reader publishes it', async () => {
  const home = temporaryHome()
  const cloud = await startCloud()
  const opened = join(home, 'opened')
  // The temporary home comes first in PATH, so the server finds this script when it opens a
  // browser. The script writes down its first argument, and echo adds the newline that is expected
  // after the address.
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\necho "$1" > '${opened}'\n`, { mode: 0o755 })
  const project = join(home, 'zoo')
  mkdirSync(project)
  writeFileSync(join(project, 'package.json'), '{"name":"zoo","dependencies":{"express":"5"}}')
  writeFileSync(join(project, 'server.js'), code)
  writeFileSync(join(home, 'api.json'), '{"openapi":"3.1.0","paths":{}}')

  const agent = new Client({ name: 'agent', version: '1' })
  await agent.connect(
    new StdioClientTransport({
      command: process.execPath,
      args: [join(root, 'build/dev-mcp/main.js'), '--home', home, '--spec', join(home, 'api.json')],
      env: { PATH: `${home}:${process.env.PATH}`, KORRINDAL_CLOUD: cloud.origin },
    }),
  )
  const browser = await puppeteer.launch({ executablePath: needBrowser(), args: ['--no-sandbox'] })
  onTestFinished(async () => {
    await Promise.all([agent.close(), browser.close()])
    cloud.close()
  })
  const call = async (name: string, args = {}) => {
    const { content } = await agent.callTool({ name, arguments: args })
    return JSON.parse((content as { text: string }[])[0]!.text)
  }

  const { id, address, ...answer } = await call('publish_code_docs', { root: project })
  expect(answer).toMatchObject({ operations: 2 })
  await expect.poll(() => readFileSync(opened, 'utf8')).toBe(`${address}\n`)
  expect(await call('get_code_docs_status')).toEqual({ id, name: 'zoo', wasShown: false, status: 'local' })

  const page = await browser.newPage()
  const told: string[] = []
  const asked = new Set<string>()
  page.on('console', (message) => told.push(message.text()))
  page.on('pageerror', (error) => told.push(String(error)))
  page.on('requestfinished', (request) => asked.add(new URL(request.url()).origin))
  await page.goto(address, { waitUntil: 'networkidle0' })
  await page.locator('::-p-text(All pets.)').wait()
  expect([told, [...asked]]).toEqual([[], [new URL(address).origin]])
  // Opening the documentation has published nothing yet; that waits for the reader's press.
  expect(cloud.published.size).toBe(0)

  await page.locator('::-p-text(Host on Cloud)').click()
  const importPage = await browser.waitForTarget((target) => target.url().includes('/cloud/import-client'))
  // The state is read before the button in the import window is pressed, because pressing it ends
  // the authorizing state.
  await expect.poll(() => call('get_code_docs_status', { id })).toMatchObject({ status: 'authorizing' })
  const window = (await importPage.page())!
  await window.locator('button').click()
  await page.locator('::-p-text(Update on Cloud)').wait()
  const [documentId, published] = [...cloud.published][0]!
  expect(published.text).toContain('/pets/{id}')
  // The page has told its reader first.
  await expect
    .poll(() => call('get_code_docs_status', { id }))
    .toEqual({
      id,
      name: 'zoo',
      wasShown: true,
      status: 'published',
      link: `${cloud.origin}/console/documents/${documentId}`,
    })

  // waitForTarget also accepts a target that is already open, so this window has to go before the
  // next one is awaited; otherwise the old one could be found again.
  await window.close()
  // Loaded anew, the page still knows what is public.
  await page.reload()
  await page.locator('::-p-text(Unpublish)').click()
  const last = await browser.waitForTarget((target) => target.url().includes('/cloud/import-client'))
  await (await last.page())!.locator('button').click()
  await page.locator('::-p-text(Host on Cloud)').wait()
  expect(cloud.published.size).toBe(0)
})
