import type { Page } from 'puppeteer-core'
import { pause } from './freezes'

/** Opens the text of the large document with the cursor in the API's title, where typing keeps it readable. */
export async function intoTitle(page: Page): Promise<void> {
  await page.locator('::-p-aria([name="JSON"])').click()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.down('Control')
  await page.keyboard.press('Home')
  await page.keyboard.up('Control')
  const way = ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'End', 'ArrowLeft', 'ArrowLeft'] as const
  for (const key of way) await page.keyboard.press(key)
  await pause(3000)
}
