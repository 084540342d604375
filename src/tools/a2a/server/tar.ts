const blockSize = 512
const encoder = new TextEncoder()

/** A tar archive (ustar) of text files that anybody may read. */
export function tar(files: Record<string, string>): Uint8Array<ArrayBuffer>[] {
  const blocks = Object.entries(files).flatMap(([name, text]) => {
    const content = encoder.encode(text)
    const rest = (blockSize - (content.length % blockSize)) % blockSize
    return [header(name, content.length), content, new Uint8Array(rest)]
  })
  return [...blocks, new Uint8Array(2 * blockSize)]
}

function header(name: string, size: number): Uint8Array<ArrayBuffer> {
  const block = new Uint8Array(blockSize)
  const write = (offset: number, text: string) => block.set(encoder.encode(text), offset)
  const octal = (value: number, digits: number) => value.toString(8).padStart(digits, '0')
  write(0, name)
  write(100, '0000644\0') // mode
  write(108, '0000000\0') // owner
  write(116, '0000000\0') // group
  write(124, `${octal(size, 11)}\0`)
  write(136, '00000000000\0') // time of change
  write(148, ' '.repeat(8)) // the checksum counts itself as blanks
  write(156, '0') // a plain file
  write(257, 'ustar\x0000')
  const sum = block.reduce((total, byte) => total + byte, 0)
  write(148, `${octal(sum, 6)}\0 `)
  return block
}
