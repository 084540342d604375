import type { Page } from 'puppeteer-core'

/** Chooses what the menu of the open request offers. */
export async function requestAction(page: Page, name: string): Promise<void> {
  await page.locator('.kr-request-bar ::-p-aria([name="More actions"][role="button"])').click()
  await page.locator(`::-p-aria([name="${name}"][role="menuitem"])`).click()
}
