/*
 * Exercises the chat in a real browser, partly on a preview page with prepared cards and partly in
 * the whole app with a model server. The preview page is kept in a shared variable, and after a
 * test its collected errors are checked before it is closed. The whole-app test starts the program
 * twice on one home folder, because it looks at what survives a sudden end.
 */
import type { Page } from 'puppeteer-core'
import { afterEach, expect, test, vi } from 'vitest'
import { openApp } from './app'
import { accessFindings, type BuilderPage, openBuilderPage } from './builder-page'
import { patienceMs } from './patience'
import { connectModel, startModel } from './servers/model'

let preview: BuilderPage | undefined
// The test with the whole app opens no preview, so an empty list is then compared with an empty
// list. Resetting the variable keeps a closed page from being checked and closed again.
afterEach(async () => {
  expect(preview?.errors ?? []).toEqual([])
  await preview?.close()
  preview = undefined
})

const messages = (page: Page) =>
  page.$$eval('.kr-chat-bubble', (bubbles) => bubbles.map(({ textContent }) => textContent))
const message = '.kr-composer textarea'

test('every card can be read and used by everybody, in both themes and 360 pixels', async () => {
  preview = await openBuilderPage('chat-preview.html')
  const { page } = preview
  await page.waitForSelector('::-p-text(Failed to apply)')
  await page.waitForSelector('::-p-text(HTML report)')
  expect(await page.$('.kr-chat-messages [role="alert"].kr-empty-state')).toBeNull()
  for (const theme of ['light', 'dark']) {
    await page.locator(`.scene-page nav ::-p-text(${theme})`).click()
    expect(await accessFindings(page)).toEqual([])
  }
  await page.setViewport({ width: 360, height: 700 })
  const isTooWide = () => page.$eval('.kr-chat-messages', (region) => region.scrollWidth > region.clientWidth)
  expect(await isTooWide()).toBe(false)
})

test('who has only keys names an operation, sends, goes back to a message, and hears each answer once', async () => {
  preview = await openBuilderPage('chat-preview.html#empty')
  const { page } = preview
  const { keyboard } = page
  await page.evaluate(() => {
    const heard: string[] = []
    Object.assign(window, { heard })
    const status = document.querySelector('.kr-chat-pane [role="status"]')!
    // The observer is set before anything is sent and notes the text of the status region whenever
    // it changes. An answer announced in pieces or twice would leave more than one entry.
    new MutationObserver(() => heard.push(status.textContent!)).observe(status, {
      childList: true,
      characterData: true,
      subtree: true,
    })
  })
  await page.focus(message)
  await keyboard.type('Describe @sel')
  const marked = '[role="option"][aria-selected="true"]'
  await page.waitForSelector(marked)
  await keyboard.press('Escape')
  expect(await page.$(marked)).toBeNull()
  // Escape closes the list but keeps what was typed, and the next letter opens it again. While it
  // is open, Enter takes the marked operation; once it is closed, Enter sends.
  await keyboard.type('l')
  await page.waitForSelector(marked)
  await keyboard.press('Enter')
  await keyboard.type('better')
  await keyboard.press('Enter')
  const text = 'Describe @DELETE /pets/{petId} better'
  // The answer repeats the question here, so the same text appears twice after the message that
  // comes first.
  await expect.poll(() => messages(page)).toEqual([expect.any(String), text, text])
  expect(await page.evaluate(() => (window as unknown as { heard: string[] }).heard)).toEqual([text])

  await page.focus('[title="Edit and resend"]')
  await keyboard.press('Enter')
  await page.waitForSelector(`${message}:focus`)
  await keyboard.type('!')
  await keyboard.press('Enter')
  await expect.poll(() => messages(page)).toContain(`${text}!`)
})

test('what was sent a moment ago outlives the end of the program, as does what was being written', async () => {
  const model = await startModel()
  const first = await openApp()
  // An answer that never comes leaves the question open when the program is killed.
  await connectModel(first.page, model, { delayMs: Number.POSITIVE_INFINITY })
  await first.page.evaluate(() => {
    location.hash = '#/spec'
  })
  await first.page.waitForSelector(message)
  await first.page.type(message, 'Which tests are missing?')
  await first.page.keyboard.press('Enter')
  await first.page.type(message, 'And which')
  // The app has this half second to store the question and the draft before the program is killed.
  await new Promise((done) => setTimeout(done, 500))
  await first.kill()

  const { page, quit } = await openApp({ home: first.home })
  // A browser that was killed may have forgotten where its user was.
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  await expect.poll(() => messages(page)).toContain('Which tests are missing?')
  await expect
    .poll(() => page.$eval(message, (field) => (field as HTMLTextAreaElement).value))
    .toBe('And which')

  // A picture is pasted, and its text goes along.
  await page.evaluate(async (field) => {
    // The text enters the page as pixels, so finding it in the message shows that it was read from
    // the picture. The 700 by 120 of the canvas is also the size the message must state.
    const canvas = new OffscreenCanvas(700, 120)
    const context = canvas.getContext('2d')!
    context.fillStyle = 'white'
    context.fillRect(0, 0, 700, 120)
    context.fillStyle = 'black'
    context.font = '28px sans-serif'
    context.fillText('The server returned 422 for /orders', 40, 70)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'error.png', { type: 'image/png' }))
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector(field)!.dispatchEvent(paste)
  }, message)
  await page.waitForSelector('.kr-composer-files img')
  await page.focus(message)
  // Sent before the picture is read: it waits for its text.
  await page.keyboard.press('Enter')
  await vi.waitFor(
    async () =>
      expect((await messages(page)).join('\n')).toContain(
        'And which\n\n[Image: error.png · 700x120]\nThe server returned 422 for /orders',
      ),
    patienceMs,
  )
  await quit()
  model.close()
})
