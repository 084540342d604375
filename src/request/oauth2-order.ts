import { getActiveSpec } from '../documents/active-document/active-spec'
import { credentialHome } from '../documents/credentials/credential-home'
import { useVariablesStore } from '../documents/variables/variables-store'
import { settingsService } from '../platform/settings/settings-service'
import type { OAuth2Config } from './model/auth/auth-config'
import { originOf } from './model/credentials/credential-home'

/**
 * An OAuth 2.0 configuration as the host wants it.
 *
 * @param written before its variables were filled in: an address that stands there itself is meant
 */
export async function oauth2Order(config: OAuth2Config, written: OAuth2Config) {
  const { documentId, document } = getActiveSpec()
  const { variables } = useVariablesStore.getState()
  const home = documentId && document ? await credentialHome(documentId, { document, variables }) : undefined
  const meant = [written.tokenUrl, written.refreshUrl].flatMap((url) => originOf(url ?? '') ?? [])
  return {
    ...config,
    ...(home && { home: { ...home, origins: [...home.origins, ...meant] } }),
    timeoutMs: settingsService.getSettings().requestTimeoutMs,
  }
}
