import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { CloudHostingRequest } from '../../src/bridge/services/cloud-hosting'

/**
 * The service that publishes documentation, with a user who is signed in. Its import page shows what it was handed and
 * does it when the user agrees.
 */
export async function startCloud() {
  const published = new Map<string, CloudHostingRequest>()
  let free = Promise.resolve()
  const server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url!, 'http://cloud')
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    if (pathname !== '/documents')
      return response.end(pathname === '/cloud/import-client' ? importPage : pathname)
    let text = ''
    for await (const chunk of request) text += chunk
    const asked: CloudHostingRequest = JSON.parse(text)
    const documentId = asked.existing?.documentId ?? randomUUID()
    if (asked.action === 'publish') published.set(documentId, asked)
    else published.delete(documentId)
    await free
    return response.end(
      JSON.stringify({
        documentId,
        organizationId: 'zoo',
        mcpEnabled: true,
        publicToken: `open/${documentId}`,
      }),
    )
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  return {
    origin: `http://127.0.0.1:${port}`,
    /** The same pages, but for a browser those of a stranger. */
    otherOrigin: `http://localhost:${port}`,
    /** By the id of the document. */
    published,
    /** Does what it is asked, but answers only after `release`. */
    hold(): () => void {
      let release = () => {}
      free = new Promise((resolve) => {
        release = resolve
      })
      return release
    },
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

const importPage = `<!doctype html>
<title>Cloud</title>
<p>Waiting for a document…</p>
<button hidden></button>
<script>
  const given = new URLSearchParams(location.search)
  const [origin, nonce] = [given.get('origin'), given.get('nonce')]
  const tell = (type, more) => opener.postMessage({ type, nonce, ...more }, origin)
  const button = document.querySelector('button')
  addEventListener('message', ({ origin: from, source, data }) => {
    if (from !== origin || source !== opener || data.nonce !== nonce) return
    document.querySelector('p').textContent = data.name
    button.textContent = data.action
    button.hidden = false
    button.onclick = async () => {
      const answer = await fetch('/documents', { method: 'POST', body: JSON.stringify(data) })
      tell('korrindal:cloud-result', { link: await answer.json() })
      button.hidden = true
    }
  })
  tell('korrindal:cloud-ready')
</script>
`
