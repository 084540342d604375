import { settingsService } from '../platform/settings/settings-service'
import type { OAuth2Config } from './model/auth/auth-config'

/** An OAuth 2.0 configuration as the host wants it. */
export const withTimeout = (config: OAuth2Config) => ({
  ...config,
  timeoutMs: settingsService.getSettings().requestTimeoutMs,
})
