import type { AiProvider } from './model/transport'

export const hostedProviderId = 'korrindal-hosted-default'
export const hostedProviderLabel = 'Korrindal Hosted'
export const hostedModel = 'korrindal-hosted'

const ownOrigin = (): string => (typeof location === 'undefined' ? '' : location.origin)

/** The one provider: whatever answers below "/api/ai" of the page's own origin, in the window through the host. */
export const createHostedProvider = (): AiProvider => ({
  id: hostedProviderId,
  label: hostedProviderLabel,
  baseURL: `${ownOrigin()}/api/ai`,
  apiKey: '',
  model: hostedModel,
  temperature: 0.3,
  jsonMode: true,
  advancedCapabilities: true,
})

/** Whether a provider is reached through the page's own origin, where a session stands in for a key. */
export function isHostedRelay(provider?: AiProvider): boolean {
  if (!provider) return false
  const { id, apiKey, baseURL } = provider
  if (id === hostedProviderId) return true
  const origin = ownOrigin()
  const address = baseURL.trim().replace(/\/+$/, '')
  if (apiKey !== '') return false
  if (address === '/api/ai') return true
  return (
    origin !== '' && URL.canParse(address, origin) && new URL(address, origin).href === `${origin}/api/ai`
  )
}
