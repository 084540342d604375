import type { RunnerSettings } from '../../../request/model/runner-settings'

/** How the requests of a run are sent. */
export interface RunConfig {
  /** Of each request, in milliseconds. */
  timeout: number
  /** For steps that name no other. */
  serverUrl?: string
  requester: Partial<
    Pick<RunnerSettings, 'followRedirects' | 'maxRedirects' | 'disableCookies' | 'protocolVersion'>
  >
}
