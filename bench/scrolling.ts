import type { Page } from 'puppeteer-core'

/** How long each frame takes while a region passes by as fast as a wheel turns. The shortest first. */
export const framesWhileScrolling = (page: Page, selector: string, direction: 'up' | 'down', most = 1000) =>
  page.$eval(
    selector,
    async (region, step, most) => {
      const frames: number[] = []
      let last = await new Promise(requestAnimationFrame)
      let before = Number.NaN
      while (region.scrollTop !== before && frames.length < most) {
        before = region.scrollTop
        region.scrollTop += step
        const now = await new Promise(requestAnimationFrame)
        frames.push(now - last)
        last = now
      }
      return frames.sort((a, b) => a - b)
    },
    direction === 'up' ? -120 : 120,
    most,
  )

export const at = (sorted: number[], share: number) => sorted[Math.floor((sorted.length - 1) * share)]!
