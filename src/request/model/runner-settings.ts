/** How one request is sent. */
export interface RunnerSettings {
  /** 0 waits for ever. */
  timeoutMs: number
  /** The longest run of an event stream. */
  maxStreamMs: number
  /** The most events that are kept of one run. */
  maxEvents: number
  /** In bytes. */
  maxResponseSize: number
  followRedirects: boolean
  strictSSL: boolean
  maxRedirects: number
  disableCookies: boolean
  protocolVersion: 'http1' | 'http2' | 'auto'
}

/** What decides how HTTP is spoken; the rest are limits, which hold for all protocols. */
export type HttpSettings = Omit<RunnerSettings, 'timeoutMs' | 'maxStreamMs' | 'maxEvents' | 'maxResponseSize'>

/** In bytes: more than this no answer may have. */
export const largestResponse = 32 * 1024 * 1024

export const RunnerDefaults: RunnerSettings = {
  timeoutMs: 30_000,
  maxStreamMs: 60_000,
  maxEvents: 500,
  maxResponseSize: 2 * 1024 * 1024,
  followRedirects: true,
  strictSSL: true,
  maxRedirects: 10,
  disableCookies: false,
  protocolVersion: 'http1',
}

/** The application's settings that every new request starts from. */
export type SharedRequestSettings = { requestTimeoutMs: number } & Pick<
  RunnerSettings,
  'strictSSL' | 'followRedirects' | 'maxRedirects' | 'protocolVersion' | 'disableCookies'
>

export const runnerSettingsFrom = (settings: SharedRequestSettings): RunnerSettings => ({
  ...RunnerDefaults,
  timeoutMs: settings.requestTimeoutMs,
  strictSSL: settings.strictSSL,
  followRedirects: settings.followRedirects,
  maxRedirects: settings.maxRedirects,
  protocolVersion: settings.protocolVersion,
  disableCookies: settings.disableCookies,
})

/** Those that somebody has set for a request alone. */
export const ownSettings = (settings: RunnerSettings, shared: RunnerSettings): Partial<RunnerSettings> =>
  Object.fromEntries(
    Object.entries(settings).filter(([name, value]) => value !== shared[name as keyof RunnerSettings]),
  )
