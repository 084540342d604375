import { type CsvColumn, toCsv } from './csv'

/** Offers a text as a file download. */
export const downloadText = (name: string, text: string, mime = 'text/plain;charset=utf-8'): void =>
  downloadFile(name, [text], mime)

export function downloadFile(name: string, parts: BlobPart[], mime: string): void {
  if (typeof document === 'undefined') return
  const url = URL.createObjectURL(new Blob(parts, { type: mime }))
  downloadFrom(url, name)
  // The browser reads the address only after this code has returned.
  setTimeout(() => URL.revokeObjectURL(url), 1000)
}

/** Offers what lies at an address of ours. */
export function downloadFrom(url: string, name: string): void {
  const link = document.createElement('a')
  // Browsers take the dot from ".gitlab-ci.yml"; our own window reads the name here.
  link.href = `${url}#${encodeURIComponent(name)}`
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
}

export function downloadCsv(name: string, columns: CsvColumn[], rows: unknown[][]): void {
  downloadText(name.endsWith('.csv') ? name : `${name}.csv`, toCsv(columns, rows), 'text/csv;charset=utf-8;')
}
