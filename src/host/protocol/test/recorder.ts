import { createServer } from 'node:net'
import { listen } from './servers'

/** Writes down every byte of a request, and answers once it is complete. */
export async function startRecorder() {
  const requests: string[] = []
  const server = createServer((socket) => {
    let heard = ''
    socket.on('error', () => {})
    socket.on('data', (data) => {
      heard += data.toString('latin1')
      const [, head, body = ''] = /^(.*?\r\n)\r\n(.*)$/s.exec(heard) ?? []
      if (head === undefined) return
      const length = Number(/^content-length: *(\d+)/im.exec(head)?.[1] ?? 0)
      if (body.length < length) return
      requests.push(heard)
      socket.end('HTTP/1.1 200 OK\r\nContent-Length: 0\r\nConnection: close\r\n\r\n')
    })
  })
  return { host: await listen(server as never), requests }
}

/** These every client has of its own, unless somebody types them. */
const ownHeaders = ['user-agent', 'accept', 'accept-encoding', 'connection']

/** A recorded request without what each client does in its own way. */
export function comparable(request: string, typedHeaders: readonly string[] = []): string {
  const [head, ...body] = request.split('\r\n\r\n')
  const [line, ...fields] = head!.split('\r\n')
  const typed = typedHeaders.map((name) => name.toLowerCase())
  const kept = fields.filter((field) => {
    const name = field.split(':')[0]!.toLowerCase()
    // That there is no body may be said or left out.
    return typed.includes(name) || !(ownHeaders.includes(name) || field === 'Content-Length: 0')
  })
  return [line, ...kept.map((field) => field.trimEnd()).sort(), '', body.join('\r\n\r\n')].join('\n')
}
