import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { WebSocketServer } from 'ws'
import { errorText } from '../../base/error-text'
import type { OpenerAnswer, OpenerCancel, OpenerTask } from '../../bridge/cloud/opener-line'
import { onAbort } from '../abort-signals'
import { listenLocally } from '../listen-locally'
import { isOwnUser } from '../network/own-user'
import type { Shell } from '../shell'

/**
 * Has a page of ours in the system's browser do the task: there the user is signed in to Cloud, and what Cloud sends
 * is far from the application's own page.
 *
 * @param script the page's script; it lies beside the built host
 * @param canceled ends it only until Cloud has the document: then its window decides, and the answer is awaited
 */
export async function publishInBrowser(
  task: OpenerTask,
  { shell, script, canceled }: { shell: Shell; script: string; canceled: AbortSignal },
): Promise<OpenerAnswer> {
  const server = createServer(({ url }, response) => {
    response.setHeader('Content-Security-Policy', policy)
    if (url === '/') return response.setHeader('Content-Type', 'text/html; charset=utf-8').end(page)
    if (url !== '/opener.js') return response.writeHead(404).end()
    response.setHeader('Content-Type', 'text/javascript; charset=utf-8')
    return createReadStream(script).pipe(response)
  })
  const origin = await listenLocally(server)

  // The page itself holds nothing. Only who comes with the key from the link gets the document, and only once.
  const key = randomBytes(32).toString('base64url')
  let isUsed = false
  const sockets = new WebSocketServer({
    server,
    maxPayload: 65_536,
    verifyClient: async (
      { origin: caller, req }: { origin: string; req: IncomingMessage },
      letIn: (isOurs: boolean) => void,
    ) => {
      const hasKey = caller === origin && req.headers['sec-websocket-protocol']?.split(/, */)[1] === key
      const isOurs = hasKey && (await isOwnUser(req.socket)) && !isUsed
      isUsed ||= isOurs
      letIn(isOurs)
    },
  })
  const cancel = (): OpenerCancel => ({ canceled: errorText(canceled.reason) })
  const answered = new Promise<OpenerAnswer>((resolve) => {
    sockets.on('connection', (socket) => {
      socket.on('error', () => socket.terminate())
      socket.on('message', (data) => resolve(JSON.parse(String(data))))
      socket.on('close', () => resolve({ error: 'Cloud window closed before hosting completed.' }))
      socket.send(JSON.stringify(task))
      onAbort(canceled, () => socket.send(JSON.stringify(cancel())))
    })
    onAbort(canceled, () => {
      if (!isUsed) resolve({ error: cancel().canceled })
    })
  })
  try {
    if (!(await shell.openExternal(`${origin}/#${key}`)))
      throw new Error('The system browser could not be opened.')
    return await answered
  } finally {
    for (const socket of sockets.clients) socket.close()
    server.close()
    server.closeIdleConnections()
  }
}

const policy =
  "default-src 'none'; script-src 'self'; style-src 'unsafe-inline'; connect-src 'self' ws:; frame-ancestors 'none'"

const page = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta name="color-scheme" content="light dark">
<title>Korrindal</title>
<style>
  body { display: grid; justify-items: center; gap: 1rem; margin: 20vh 1.5rem; font: 16px/1.5 system-ui; text-align: center }
  h1 { margin: 0; font-size: 1.25rem }
  p { max-width: 32rem; margin: 0; overflow-wrap: anywhere }
  button { padding: .5rem 1.25rem; border: 0; border-radius: 6px; background: #4556bf; color: #fff; font: inherit }
</style>
<h1>Korrindal</h1>
<p role="status">Connecting to Korrindal…</p>
<button type="button" hidden>Continue to Cloud</button>
<script src="/opener.js"></script>
`
