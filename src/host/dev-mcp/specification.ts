import { readFile, stat } from 'node:fs/promises'
import { errorText } from '../../base/error-text'
import { type KnownSecrets, knownSecrets } from '../../base/known-secrets'
import { isRecord } from '../../base/record'
import { inSteps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpec } from '../../openapi/parse-spec'
import { wholeOf } from '../../openapi/reading/whole-document'
import { secretsOfDocument } from '../../openapi/secrets/secrets-of-document'
import { withFilesBeside } from '../files-beside'

const lookMs = 500

interface Reading {
  /** Of all its files, by their paths; empty for one that is not there. */
  versions: Map<string, Promise<string>>
  text: string
  written: Promise<OpenApiDocument>
  secrets?: Promise<KnownSecrets>
}

/** The document that the server is about. Whoever works with an agent edits it all the time, so it is read anew then. */
export class Specification {
  #reading: Reading | undefined

  constructor(readonly path: string) {}

  async text(): Promise<string> {
    return (await this.#read()).text
  }

  /** What it says, with its other files, in the terms of version 3. */
  async document(): Promise<OpenApiDocument> {
    return wholeOf(await this.written())
  }

  /** The same in its own terms: for whoever tells where something stands in it. */
  async written(): Promise<OpenApiDocument> {
    return (await this.#read()).written
  }

  /** Calls after each change of one of its files, until somebody calls what it answers. */
  follow(onChange: () => Promise<unknown>): () => void {
    let told = this.#reading
    const timer = setInterval(async () => {
      const reading = await this.#read().catch(() => told)
      if (reading === told) return
      told = reading
      // Half a text changes nothing: the next change may make it whole.
      onChange().catch(() => {})
    }, lookMs).unref()
    return () => clearInterval(timer)
  }

  /** Its examples and settings that must reach no model. What can't be read has come into no answer, either. */
  async secrets(): Promise<KnownSecrets> {
    const reading = await this.#read()
    reading.secrets ??= reading.written
      .then((document) => inSteps(secretsOfDocument(document)))
      .catch(() => [])
      .then(knownSecrets)
    return reading.secrets
  }

  async #read(): Promise<Reading> {
    if (this.#reading && (await isCurrent(this.#reading))) return this.#reading
    const versions: Reading['versions'] = new Map([[this.path, versionOf(this.path)]])
    const text = await readFile(this.path, 'utf8')
    const written = parse(text)
      .then((parsed) => withFilesBeside(parsed, this.path, (file) => versions.set(file, versionOf(file))))
      .catch((error) => {
        throw new Error(
          `The document itself can't be read, whatever is asked of it. ${this.path}: ${errorText(error)} Mend the file; validate_spec tells what is wrong in it.`,
          { cause: error },
        )
      })
    // Whoever asks for the text alone still gets it.
    written.catch(() => {})
    this.#reading = { versions, text, written }
    return this.#reading
  }
}

const versionOf = (path: string): Promise<string> =>
  stat(path).then(
    ({ mtimeMs, size }) => `${mtimeMs} ${size}`,
    () => '',
  )

async function isCurrent({ versions }: Reading): Promise<boolean> {
  const files = [...versions].map(async ([path, version]) => (await versionOf(path)) === (await version))
  return (await Promise.all(files)).every(Boolean)
}

async function parse(text: string): Promise<OpenApiDocument> {
  const { document } = parseSpec(text)
  if (!isRecord(document)) throw new Error('The document is not a valid OpenAPI specification.')
  return document
}
