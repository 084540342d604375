import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'

const path = createRequire(import.meta.url).resolve('@octokit/openapi/package.json')

/** A published document of 13 MB with over 1,000 operations, as JSON text. */
export const largeDocument = (): string =>
  readFileSync(path.replace('package.json', 'generated/api.github.com.json'), 'utf8')
