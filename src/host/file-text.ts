import { isUtf8 } from 'node:buffer'

const byteOrderMark = Buffer.from([0xef, 0xbb, 0xbf])

export const hasByteOrderMark = (file: Buffer | undefined): boolean =>
  file?.subarray(0, 3).equals(byteOrderMark) ?? false

/** What a page can take in and parse within one frame. */
export const longText = 250_000

/** The text of a file on its way to the page. A long one stays as it lies on the disk: a text takes much more memory. */
export class FileText {
  /** Without the byte-order mark, which no reader of JSON or YAML expects. */
  readonly bytes: Buffer

  /** Fails for a file that is no UTF-8. */
  constructor(file: Buffer) {
    if (!isUtf8(file)) throw new NoText()
    this.bytes = hasByteOrderMark(file) ? file.subarray(3) : file
  }

  toString(): string {
    return this.bytes.toString()
  }

  /** Cut between characters. */
  *parts(longest = 1_000_000): Generator<string> {
    for (let start = 0, end = 0; start < this.bytes.length; start = end) {
      end = Math.min(start + longest, this.bytes.length)
      while ((this.bytes[end]! & 0xc0) === 0x80) end--
      yield this.bytes.toString('utf8', start, end)
    }
  }

  /** For a message to the page, which gets a text in any case. */
  asPayload(): string {
    return this.bytes.length < longText ? this.toString() : (this as unknown as string)
  }
}

export class NoText extends Error {}
