/** What the scripts of one request did. */
export interface ScriptReport {
  /** False when a script threw or an assertion failed. */
  passed: boolean
  prerequest: ScriptRun[]
  test: ScriptRun[]
  assertions: ScriptAssertion[]
  console: ScriptOutput[]
  /** What they have sent themselves, or wanted to. */
  requests?: ScriptRequest[]
}

export interface ScriptRequest {
  method: string
  /** Without its query, which may hold a secret. */
  url: string
  status?: number
  error?: string
}

export interface ScriptRun {
  /** Names the script for a person. */
  target?: string
  /** It threw. */
  error?: { message: string }
  /** The variables after the script, all of the scope; a scope that it did not get is absent. */
  environment?: Record<string, string>
  globals?: Record<string, string>
  collection?: Record<string, string>
  local?: Record<string, string>
}

export interface ScriptAssertion {
  name: string
  passed: boolean
  skipped?: boolean
  error?: { message: string }
}

/** Of their requests. */
export const mostScriptRequests = 200

/** What consoles hold of it. The newest lines are kept. */
export const mostScriptOutput = 5000

/** One call of the script's console. */
export interface ScriptOutput {
  at: number
  level: 'log' | 'info' | 'debug' | 'warn' | 'error'
  messages: unknown[]
  /** How many older lines have made way for the rest, where this is the first one left. */
  leftOut?: number
}
