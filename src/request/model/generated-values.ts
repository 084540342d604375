/// <reference path="./untyped.d.ts" />
import type { ValueFor } from '../../base/names-in-braces'

/**
 * What `{{$guid}}`, `{{$timestamp}}` and their like make up, each time anew: the same as in scripts. Undefined where
 * nothing in `texts` asks for one, as the names and places that they draw from are many.
 */
export async function generatedFor(texts: unknown): Promise<ValueFor | undefined> {
  if (!/\{\{\s*\$/.test(JSON.stringify(texts))) return undefined
  const { default: makers } = await import('postman-collection/lib/superstring/dynamic-variables')
  return (name) => (Object.hasOwn(makers, name) ? String(makers[name]!.generator()) : undefined)
}
