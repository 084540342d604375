import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { digitsFrom } from '../../openapi/exact-json'

let source = ''
let exact = digitsFrom(source)

/** Gives long numbers in a text the digits that they have in the active document. */
export function withActiveDigits(text: string): string {
  if (!/\d{16}/.test(text)) return text
  const { value = '' } = activeDocument(useDocumentStore.getState()) ?? {}
  if (value !== source) {
    source = value
    exact = digitsFrom(value)
  }
  return exact(text)
}
