import type { Schema } from '../../openapi/document'

/** More would fill the memory. */
const mostTexts = 50
const longestText = 1_000_000

/**
 * The text of a document with each state of a schema that is being designed. Who takes an edit back gets the very text
 * back: a deleted field returns with its comments.
 */
export class EarlierTexts {
  readonly #texts = new Map<Schema, string>()
  #schema: Schema
  #text: string

  constructor(schema: Schema, text: string) {
    this.#schema = schema
    this.#text = text
  }

  /** Call it before the document changes, with the text that it has. */
  keep(text: string): void {
    // If somebody else has written since, an earlier text would undo that.
    if (text !== this.#text) this.#texts.clear()
    else if (text.length < longestText) this.#texts.set(this.#schema, text)
    const [oldest] = this.#texts.keys()
    if (this.#texts.size > mostTexts) this.#texts.delete(oldest!)
  }

  textOf = (schema: Schema): string | undefined => this.#texts.get(schema)

  /** The document holds the schema now. */
  note(schema: Schema, text: string): void {
    this.#schema = schema
    this.#text = text
  }
}
