import { createServer } from 'node:net'
import { listen } from '../../protocol/test/servers'

/** One answer of a server. */
export const packet = (...parts: Buffer[]) => {
  const body = Buffer.concat(parts)
  const head = Buffer.from([4, 1, 0, 0, 0, 0, 1, 0])
  head.writeUInt16BE(head.length + body.length, 2)
  return Buffer.concat([head, body])
}

/** "I have no encryption." */
export const greeting = packet(Buffer.from('00000b00060100110001ff10000000000002', 'hex'))

export function errorToken(number: number, message: string): Buffer {
  const text = Buffer.from(message, 'utf16le')
  const token = Buffer.alloc(9 + 2 + text.length + 2 + 4)
  token.writeUInt8(0xaa)
  token.writeUInt16LE(token.length - 3, 1)
  token.writeInt32LE(number, 3)
  token.writeUInt16LE(message.length, 9)
  text.copy(token, 11)
  return token
}

/** The end of a statement. */
export const done = Buffer.from('fd000000000000000000000000', 'hex')
/** The login has succeeded. */
export const welcome = Buffer.from(
  `ad0e00017400000402${Buffer.from('ab', 'utf16le').toString('hex')}10000000`,
  'hex',
)

/** A result of one row and one column of texts. */
export function result(name: string, value: string): Buffer {
  const utf16 = (text: string) => Buffer.from(text, 'utf16le').toString('hex')
  const column = `000000000900e7ff1f0904d00034${name.length.toString(16).padStart(2, '0')}${utf16(name)}`
  const length = (value.length * 2).toString(16).padStart(2, '0')
  return Buffer.from(`810100${column}d1${length}00${utf16(value)}`, 'hex')
}

/** Answers one packet after the other, and remembers their kinds and what they said. */
export async function serverOf(answers: Buffer[]) {
  const packets: Buffer[] = []
  let hangUp = () => {}
  const server = createServer((socket) => {
    hangUp = () => socket.resetAndDestroy()
    socket.on('error', () => {})
    socket.on('data', (data) => {
      packets.push(data)
      const answer = answers[packets.length - 1]
      if (answer) socket.write(answer)
    })
  })
  const [host, port] = (await listen(server as never)).split(':')
  return { packets, address: { host: host!, port: Number(port) }, hangUp: () => hangUp() }
}
