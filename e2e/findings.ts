import axe from 'axe-core'
import type { Page } from 'puppeteer-core'

/** Waits until nothing fades or moves any more: colours read halfway would be nobody's. */
export const atRest = (page: Page) =>
  page.evaluate(async () => {
    const ends = ({ effect, playState }: Animation) =>
      playState === 'running' && effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY
    // One that is called off is over as well.
    await Promise.allSettled(document.getAnimations().flatMap((each) => (ends(each) ? each.finished : [])))
  })

/** What keeps people from using the page as it stands, as far as a program can tell. */
export async function findings(page: Page): Promise<string[]> {
  await atRest(page)
  await page.evaluate(axe.source)
  return page.evaluate(async () => {
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run({
      // Takes two texts without a blank between them for one word.
      rules: { 'label-content-name-mismatch': { enabled: false } },
    })
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  })
}
