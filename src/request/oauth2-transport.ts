import { settingsService } from '../platform/settings/settings-service'
import type { OAuth2Config } from './model/auth/auth-config'

/** An OAuth 2.0 configuration as the host wants it: with the way out of this machine. */
export const withOAuth2Transport = (config: OAuth2Config) => ({
  ...config,
  transport: settingsService.buildTransport(),
  timeoutMs: settingsService.getSettings().requestTimeoutMs,
})
