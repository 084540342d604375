import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')

const click = (name: string) => app.page.locator(`::-p-aria([name="${name}"])`).click()
const screen = () =>
  app.page.$$eval('.xterm-rows > div', (rows) => rows.map((row) => row.textContent!.trimEnd()).join('\n'))
async function type(text: string) {
  await app.page.locator('.xterm').click()
  await app.page.keyboard.type(`${text}\n`, { delay: 10 })
}

test('a shell opens in the folder of a document, and anew after it has ended', async () => {
  const folder = join(app.home, 'a$(touch x)')
  mkdirSync(folder)
  writeFileSync(join(folder, 'pets.yaml'), 'openapi: 3.1.0\ninfo: { title: Pets, version: "1" }\npaths: {}\n')
  await (await documentStoreOf(app.page)).call('openPaths', [join(folder, 'pets.yaml')])

  await click('Open terminal')
  await type('unset HISTFILE; clear; echo $((6 * 7)); exit')
  await expect.poll(screen).toContain('[process exited with code 0]')
  await expect.poll(() => app.page.$eval('.xterm', (terminal) => terminal.checkVisibility())).toBe(false)

  await app.page.locator('::-p-aria(pets.yaml)').click({ button: 'right' })
  await click('Open in terminal')
  // Behind a long prompt the command runs over the line's end.
  const withoutBlanks = (text: string) => text.replace(/\s/g, '')
  await expect.poll(async () => withoutBlanks(await screen())).toContain(withoutBlanks(`cd '${folder}'`))
  await type('unset HISTFILE; clear; pwd')
  await expect.poll(screen).toContain(`${folder}\n`)
  expect(readdirSync(folder)).toEqual(['pets.yaml'])

  // What is half typed stays out of the command.
  await app.page.locator('.xterm').click()
  await app.page.keyboard.type('touch half ', { delay: 10 })
  await app.page.locator('::-p-aria(pets.yaml)').click({ button: 'right' })
  await click('Open in terminal')
  await type('echo do\\ne')
  await expect.poll(screen).toContain('\ndone')
  expect(readdirSync(folder)).toEqual(['pets.yaml'])

  // These keys close a tab and open a request elsewhere.
  await app.page.keyboard.type('echo one two', { delay: 10 })
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('KeyW')
  await app.page.keyboard.up('Control')
  await type('three')
  await expect.poll(screen).toContain('\none three\n')
})
