/*
 * Opens TCP tunnels for CONNECT requests and refuses ordinary ones with 405. A tunnel is listed
 * before the connection onward is tried, so `tunnels` also holds those that failed.
 */
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'

/** An HTTP proxy that opens tunnels, and remembers for whom to where. */
export async function startProxy() {
  const tunnels: { to: string; credentials?: string }[] = []
  const server = createServer((_, response) => response.writeHead(405).end())
  server.on('connect', ({ url, headers }, socket) => {
    const credentials = headers['proxy-authorization']?.replace('Basic ', '')
    tunnels.push({ to: url!, ...(credentials && { credentials: atob(credentials) }) })
    // CONNECT names a bare "host:port", in which `URL` finds the host only behind a scheme.
    const { hostname, port } = new URL(`http://${url}`)
    const onward = connect(Number(port), hostname, () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      onward.pipe(socket).pipe(onward)
    })
    // Either side takes the other down with it; an "error" event without a listener would be
    // thrown.
    onward.on('error', () => socket.destroy())
    socket.on('error', () => onward.destroy())
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    tunnels,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
