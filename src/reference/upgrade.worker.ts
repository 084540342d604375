import type { JsonObject } from '../base/record'
import { addPart, cutDocument } from '../openapi/document-parts'
import { upgradeWithGroups } from '../openapi/reading/upgrade-with-groups'

/** A parsed document comes in parts before its request, which then has no input. */
export type UpgradeRequest = { id: number } & ({ part: string } | { input?: unknown })

/** The upgraded document in parts, then the end. */
export type UpgradeAnswer = { id: number } & ({ part: string } | { error?: string })

const arriving = new Map<number, JsonObject>()

addEventListener('message', async ({ data }: MessageEvent<UpgradeRequest>) => {
  const { id } = data
  if ('part' in data) return void arriving.set(id, addPart(arriving.get(id), data.part))
  const input = arriving.get(id) ?? data.input
  arriving.delete(id)
  const answer = (outcome: { part: string } | { error?: string }) => postMessage({ id, ...outcome })
  try {
    for (const part of cutDocument(await upgradeWithGroups(input))) answer({ part })
    answer({})
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) })
  }
})
