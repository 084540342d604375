import { upgradeToOpenApi32 } from '../openapi/upgrade/upgrade-to-32'

export interface UpgradeRequest {
  id: number
  input: unknown
}

/** As JSON text: the page reads that faster than a copied object. */
export type UpgradeAnswer = { id: number } & ({ json: string } | { error: string })

addEventListener('message', async ({ data }: MessageEvent<UpgradeRequest>) => {
  const answer = (outcome: { json: string } | { error: string }) => postMessage({ id: data.id, ...outcome })
  try {
    answer({ json: JSON.stringify(await upgradeToOpenApi32(data.input)) })
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) })
  }
})
