import { expect, test } from 'vitest'
import { openApp } from './app'

test('the window calls the host through the bridge', async () => {
  const app = await openApp()
  const state = await app.page.evaluate(() => window.desktopApi!.getWindowState())
  expect(state).toEqual({ maximized: false, fullscreen: false })
  expect(await app.quit()).toBe(0)
})
