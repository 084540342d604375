/*
 * Collects the documents that tests run over. Each is read from an installed package and parsed,
 * and the hand-written one is put in front of them, paired with its name.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseSpec } from '../../../openapi/parse-spec'
import { hardDocument } from './hard-document'

/**
 * Four levels up from src/datamodel/core/test is the project root, so this path depends on where
 * the folder stands.
 */
const modules = resolve(import.meta.dirname, '../../../../node_modules')

const read = (file: string): unknown => parseSpec(readFileSync(join(modules, file), 'utf8')).document

export const largeDocument = () => read('@octokit/openapi/generated/api.github.com.json')

/** Published documents of many kinds and sizes, and the hard one. */
export function documents(): [name: string, document: unknown][] {
  const examples = ['2.0', '3.0', '3.1'].flatMap((version) => {
    const folder = `@readme/oas-examples/${version}/json`
    return readdirSync(join(modules, folder))
      .filter((name) => name.endsWith('.json'))
      .map((name) => `${folder}/${name}`)
  })
  const files = [...examples, '@figma/rest-api-spec/openapi/openapi.yaml', 'rclone-openapi/openapi.json']
  return [['hard document', hardDocument], ...files.map((file): [string, unknown] => [file, read(file)])]
}
