import type { CDPSession } from 'puppeteer-core'
import type { ZoomStep } from '../bridge/services/desktop'

const factors = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2]

/** The next factor; the same one at either end. */
export function zoomAfter(factor: number, step: ZoomStep): number {
  if (step === 0) return 1
  const next =
    step > 0 ? factors.find((other) => other > factor) : factors.findLast((other) => other < factor)
  return next ?? factor
}

/**
 * Makes everything in the window larger or smaller. The page is told of a window with less room or more, and so measures
 * all as it would in a browser that zooms; but a browser shows a bubble of its own whenever it does. It doesn't at its
 * start (profile-preferences.ts), and knows then where the mouse is beyond the edges of the smaller page.
 */
export const zoomTo = (window: CDPSession, factor: number): Promise<void> =>
  window.send('Emulation.setDeviceMetricsOverride', {
    // As the window and its screen have them, whatever becomes of these.
    width: 0,
    height: 0,
    deviceScaleFactor: 0,
    scale: factor,
    mobile: false,
  })
