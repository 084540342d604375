import { stat } from 'node:fs/promises'
import { extname, isAbsolute } from 'node:path'
import { officialSiteDomain, packageRegistryHost } from '../../base/web-addresses'
import type { Answer } from '../../bridge/answers'
import type { Host } from '../host'
import type { Shell } from '../shell'

/** Documents only: the system would run a program that it is asked to open. */
const documentEndings = new Set(
  '.yaml .yml .json .md .markdown .txt .http .graphql .gql .proto .csv .sql .log'.split(' '),
)

/**
 * What the page and its assistant may ask of the system. The assistant writes these arguments: trust none.
 * `activePath` answers the file of the document that the user works on.
 */
export function serveAiTools(host: Host, activePath: () => Promise<string | null>): void {
  host.handle('ai-tool:invoke', async ({ tool, args }) => {
    switch (tool) {
      case 'shell.openExternal':
        return openExternal(host.shell, args.url)
      case 'shell.revealFile':
        return openFile(args.path ?? (await activePath()), 'revealed', host.shell.revealPath)
      case 'shell.openPath':
        return documentEndings.has(extname(String(args.path)).toLowerCase())
          ? openFile(args.path, 'openedPath', host.shell.openPath)
          : { success: false, error: 'Only document files can be opened.' }
      default:
        return { success: false, error: `There is no tool "${tool}".` }
    }
  })
}

async function openExternal(shell: Shell, url: unknown): Promise<Answer<{ result?: unknown }>> {
  const address = URL.canParse(String(url)) ? new URL(String(url)) : undefined
  const known =
    address &&
    ((officialSiteDomain && `.${address.hostname}`.endsWith(`.${officialSiteDomain}`)) ||
      (packageRegistryHost && address.hostname === packageRegistryHost))
  if (!known || address.protocol !== 'https:' || address.username || address.password) {
    return { success: false, error: 'This address is not on the list of known sites.' }
  }
  return (await shell.openExternal(address.href))
    ? { success: true }
    : { success: false, error: 'The browser could not be opened.' }
}

async function openFile(
  path: unknown,
  field: string,
  open: (path: string) => Promise<boolean>,
): Promise<Answer<{ result?: unknown }>> {
  const exists = typeof path === 'string' && isAbsolute(path) && (await stat(path).catch(() => null))
  if (!exists) return { success: false, error: 'There is no such file.' }
  return (await open(path))
    ? { success: true, result: { [field]: path } }
    : { success: false, error: 'The system could not open this file.' }
}
