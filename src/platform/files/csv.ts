export interface CsvColumn {
  key: string
  label?: string
}

const lineEnd = '\r\n'
/** Tells spreadsheets that the text is UTF-8. */
const byteOrderMark = '\uFEFF'

const cell = (value: unknown): string => {
  const text = String(value ?? '')
  return /["\r\n,]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Each row lists its cells in the order of the columns. */
export function toCsv(columns: CsvColumn[], rows: unknown[][]): string {
  const header = columns.map(({ key, label }) => cell(label ?? key))
  const lines = [header, ...rows.map((row) => columns.map((_, index) => cell(row[index])))]
  return byteOrderMark + lines.map((line) => line.join(',') + lineEnd).join('')
}

/** Spreadsheets separate as their language does: by semicolons where a comma stands in numbers. */
function separatorOf(text: string): string {
  const header = /^(?:"[^"]*"|[^"\r\n])*/.exec(text)![0].replace(/"[^"]*"/g, '')
  const count = (separator: string) => header.split(separator).length
  return [',', ';', '\t'].reduce((best, each) => (count(each) > count(best) ? each : best))
}

export function parseCsv(text: string): { header: string[]; rows: string[][] } {
  const lines: string[][] = []
  let line: string[] = []
  let current = ''
  let quoted = false
  let justClosed = false
  const endLine = () => {
    lines.push([...line, current])
    line = []
    current = ''
  }
  // Some say first what separates.
  const content = text.replace(/^\uFEFF/, '').replace(/^"?sep=."?[\r\n]+/i, '')
  const separator = separatorOf(content)
  for (const [token] of content.matchAll(/"|[,;\t]|\r\n|\r|\n|[^",;\t\r\n]+/g)) {
    if (token === '"') {
      // A part that opens where another has just closed: the two quotes stand for one.
      if (justClosed) current += '"'
      justClosed = quoted
      quoted = !quoted
      continue
    }
    justClosed = false
    if (quoted) current += token
    else if (token === separator) {
      line.push(current)
      current = ''
    } else if (/^[\r\n]/.test(token)) endLine()
    else current += token
  }
  if (current || line.length > 0) endLine()

  const [header = [], ...rows] = lines
  const blankLineOnly = rows.length === 1 && rows[0]!.length === 1 && rows[0]![0] === '' && header.length > 1
  return { header, rows: blankLineOnly ? [] : rows }
}
