import { openApp } from '../e2e/app'
import type { Figure } from './frame'

/** The built application: from the start of the program to the first painted frame, and the way to the host. */
export async function run(): Promise<Figure[]> {
  const starts: number[] = []
  let home: string | undefined
  for (let round = 0; round < 3; round++) {
    const began = Date.now()
    const app = await openApp({ home })
    home = app.home
    const painted = await app.page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          new PerformanceObserver((list) => {
            for (const entry of list.getEntriesByName('first-contentful-paint')) {
              resolve(performance.timeOrigin + entry.startTime)
            }
          }).observe({ type: 'paint', buffered: true })
        }),
    )
    starts.push(painted - began)
    await app.quit()
  }

  const app = await openApp({ home })
  const [small, large] = await app.page.evaluate(async () => {
    const { createFolder, getWindowState } = { ...window.shellApi!, ...window.desktopApi! }
    const begin = performance.now()
    for (let call = 0; call < 1000; call++) await createFolder('', '')
    const middle = performance.now()
    await createFolder('x'.repeat(5_000_000), '')
    await getWindowState()
    return [middle - begin, performance.now() - middle] as const
  })
  await app.quit()
  return [
    { name: 'cold start to the first painted frame, first start', ms: starts[0]! },
    { name: 'cold start to the first painted frame, later starts', ms: Math.min(...starts.slice(1)) },
    { name: '1000 bridge calls, one after the other', ms: small },
    { name: 'one bridge call with 5 MB', ms: large },
  ]
}
