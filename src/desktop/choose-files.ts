import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { CDPSession, Protocol } from 'puppeteer-core'

export interface WantedFiles {
  multiple: boolean
  /** Without dots; none where any file will do. */
  extensions: string[]
}

/**
 * Desktops of Linux lend programs their dialog for files. Where none does, the browser shows one of its own, which closes
 * without a file when somebody types a path and presses Return.
 */
export function hasDialogForFiles(): boolean {
  if (process.platform !== 'linux') return true
  const { DBUS_SESSION_BUS_ADDRESS: bus, XDG_DATA_DIRS: shared } = process.env
  const service = 'dbus-1/services/org.freedesktop.portal.Desktop.service'
  return (
    Boolean(bus) &&
    (shared || '/usr/local/share:/usr/share').split(':').some((folder) => existsSync(join(folder, service)))
  )
}

/** Whatever in the page lets its user choose files asks through `ask`, which answers their paths. */
export async function chooseFiles(
  page: CDPSession,
  ask: (wanted: WantedFiles) => Promise<string[] | null>,
): Promise<void> {
  page.on('Page.fileChooserOpened', async ({ backendNodeId, mode }) => {
    if (!backendNodeId) return
    const { node } = await page.send('DOM.describeNode', { backendNodeId })
    const files = await ask({ multiple: mode === 'selectMultiple', extensions: extensionsIn(node) })
    // The page may have taken away the field meanwhile.
    await (files
      ? page.send('DOM.setFileInputFiles', { backendNodeId, files })
      : cancel(backendNodeId)
    ).catch(() => {})
  })
  async function cancel(backendNodeId: number) {
    const { object } = await page.send('DOM.resolveNode', { backendNodeId })
    await page.send('Runtime.callFunctionOn', {
      objectId: object.objectId!,
      functionDeclaration: 'function () { this.dispatchEvent(new Event("cancel", { bubbles: true })) }',
    })
  }
  await page.send('Page.setInterceptFileChooserDialog', { enabled: true })
}

const pictures = ['png', 'jpg', 'jpeg', 'gif', 'webp']

function extensionsIn({ attributes = [] }: Protocol.DOM.Node): string[] {
  const place = attributes.indexOf('accept')
  const accepted = place < 0 ? [] : attributes[place + 1]!.split(',')
  return accepted.flatMap((kind) =>
    kind === 'image/*' ? pictures : kind.startsWith('.') ? [kind.slice(1)] : [],
  )
}
