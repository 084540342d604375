import type { Host } from './host'

/** The window's own buttons. */
export function serveWindow(host: Host): void {
  host.handle('window:state', () => host.shell.windowState())
  host.handle('window:minimize', () => host.shell.minimize())
  host.handle('window:toggle-maximize', () => host.shell.toggleMaximize())
  // Answered before the window closes: the page must be free to write what is pending.
  host.handle('window:close', () => void host.shell.close())
  host.handle('shell:file-paths', ({ ticket, count }) => host.shell.filePaths(ticket, count))

  host.onNotice('window:zoom', ({ step }) => host.shell.zoom(step))
  host.onNotice('window:press', ({ key }) => host.shell.press(key))
  host.onNotice('window:toggle-fullscreen', () => host.shell.toggleFullscreen())

  let last = ''
  host.onNotice('window:resized', async () => {
    const state = await host.shell.windowState()
    const text = JSON.stringify(state)
    if (text === last) return
    last = text
    host.broadcast('window:state-changed', state)
  })
}
