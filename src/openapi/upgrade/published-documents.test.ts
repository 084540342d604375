/*
 * Collects the JSON and YAML files of several installed packages, puts those that declare a
 * version through the upgrade and compares the failures with a fixed list. The match has to be
 * exact: a new failure breaks the test, and so does a listed one that no longer occurs.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { upgradeToOpenApi32 } from './upgrade-to-32'

const packages = join(import.meta.dirname, '../../../node_modules')

/** Documents of all versions that others wrote. */
const published = [
  '@octokit/openapi/generated/api.github.com.json',
  ...['@netlify/open-api', '@figma/rest-api-spec', 'rclone-openapi', '@readme/oas-examples'].flatMap((name) =>
    readdirSync(join(packages, name), { recursive: true, encoding: 'utf8' }).map((file) => `${name}/${file}`),
  ),
].filter((file) => /\.(json|ya?ml)$/.test(file))

/**
 * The key has to start a line, with or without quotes, so that other JSON and YAML files are
 * passed over.
 */
const declaresVersion = (text: string) => /^\s*["']?(openapi|swagger)["']?\s*:/m.test(text)

/** What is wrong with the documents themselves: the lists in their cookies need commas, which cookies can't hold. */
const cookies = expect.stringContaining('comma-separated cookie values are invalid')
const faults = {
  '@readme/oas-examples/3.0/json/openapi-workshop/post.json':
    expect.stringContaining('fewer than 1 properties'),
  '@readme/oas-examples/3.0/json/parameters-style.json': cookies,
  '@readme/oas-examples/3.0/yaml/parameters-style.yaml': cookies,
  '@readme/oas-examples/3.1/json/parameters-style.json': cookies,
  '@readme/oas-examples/3.1/yaml/parameters-style.yaml': cookies,
}

test('published documents pass validation, the upgrade and validation again', async () => {
  const failures: Record<string, string> = {}
  let count = 0
  for (const file of published) {
    const text = readFileSync(join(packages, file), 'utf8')
    if (!declaresVersion(text)) continue
    count++
    // A failure is noted under its file and the loop goes on, so one run shows them all.
    await upgradeToOpenApi32(text).catch((error) => {
      failures[file] = error.message
    })
  }
  expect(failures).toEqual(faults)
  // Notices when the search finds hardly any documents.
  expect(count).toBeGreaterThan(100)
})
