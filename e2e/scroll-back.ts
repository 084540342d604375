import type { Page } from 'puppeteer-core'

/** Turns the wheel backwards over a list that follows its newest line, and waits until the list has come to rest. */
export async function scrollBack(page: Page, list: string): Promise<void> {
  await page.hover(list)
  const handle = await page.waitForSelector(list)
  const scroll = await handle!.evaluateHandle((element) => {
    const rest = new Promise<void>((resolve) => {
      element.addEventListener(
        'scrollend',
        ({ target }) => {
          const { scrollTop, clientHeight, scrollHeight } = target as Element
          // Not at the end of its own way to the newest line.
          if (scrollTop + clientHeight < scrollHeight - 100) resolve()
        },
        true,
      )
    })
    return { rest }
  })
  await page.mouse.wheel({ deltaY: -3000 })
  await scroll.evaluate(({ rest }) => rest)
}
