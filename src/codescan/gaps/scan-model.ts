import { useAiBackend } from '../../ai/ai-backend'
import { createHostedProvider } from '../../ai/hosted-provider'
import type { ScanAiSettings } from '../model/records'

/** Where the host asks about code. */
export function scanAiSettings(): ScanAiSettings {
  const { baseURL, apiKey, model } = createHostedProvider()
  return { baseURL, apiKey, model }
}

/** Who will have answered, as people know it. */
export function modelName(): string {
  const { backend } = useAiBackend.getState()
  return backend?.kind === 'own' ? backend.model : createHostedProvider().label
}
