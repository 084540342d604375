import { isOwnWindow } from '../platform/is-desktop'

const pauseMs = 5000

/** What lies in the browser opens while the line is down, too. One file after the other, so that nobody waits for it. */
export async function fetchAllCode(): Promise<void> {
  if (isOwnWindow() || !window.desktopApi) return
  let files: string[] | undefined
  for (;;) {
    await new Promise((done) => setTimeout(done, pauseMs))
    try {
      files ??= (await (await fetch('/code.json', { cache: 'no-store' })).json()) as string[]
      for (let file = files[0]; file; file = files[0]) {
        await (await fetch(`/${file}`, { priority: 'low' })).arrayBuffer()
        files.shift()
      }
      return
    } catch {
      // The line broke: it goes on when that is back.
    }
  }
}
