import { readFile, stat } from 'node:fs/promises'
import { errorText } from '../../base/error-text'
import { type KnownSecrets, knownSecrets } from '../../base/known-secrets'
import { isRecord } from '../../base/record'
import { inSteps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpec } from '../../openapi/parse-spec'
import { secretsOfDocument } from '../../openapi/secrets/secrets-of-document'
import { withFilesBeside } from '../files-beside'

interface Reading {
  version: string
  text: string
  document: Promise<OpenApiDocument>
  secrets?: Promise<KnownSecrets>
}

/** The document that the server is about. Whoever works with an agent edits it all the time, so it is read anew then. */
export class Specification {
  #reading: Reading | undefined

  constructor(readonly path: string) {}

  async text(): Promise<string> {
    return (await this.#read()).text
  }

  async document(): Promise<OpenApiDocument> {
    return (await this.#read()).document
  }

  /** Its examples and settings that must reach no model. What can't be read has come into no answer, either. */
  async secrets(): Promise<KnownSecrets> {
    const reading = await this.#read()
    reading.secrets ??= reading.document
      .then((document) => inSteps(secretsOfDocument(document)))
      .catch(() => [])
      .then(knownSecrets)
    return reading.secrets
  }

  async #read(): Promise<Reading> {
    const { mtimeMs, size } = await stat(this.path)
    const version = `${mtimeMs} ${size}`
    if (this.#reading?.version === version) return this.#reading
    const text = await readFile(this.path, 'utf8')
    const document = parse(text)
      .then((parsed) => withFilesBeside(parsed, this.path))
      .catch((error) => {
        throw new Error(
          `The document itself can't be read, whatever is asked of it. ${this.path}: ${errorText(error)} Mend the file; validate_spec tells what is wrong in it.`,
          { cause: error },
        )
      })
    // Whoever asks for the text alone still gets it.
    document.catch(() => {})
    this.#reading = { version, text, document }
    return this.#reading
  }
}

async function parse(text: string): Promise<OpenApiDocument> {
  const { document } = parseSpec(text)
  if (!isRecord(document)) throw new Error('The document is not a valid OpenAPI specification.')
  return document
}
