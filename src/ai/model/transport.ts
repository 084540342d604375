/** Where a model is reached, and how it is spoken to. */
export interface AiProvider {
  id: string
  label: string
  /** "/chat/completions" is added where it is missing. */
  baseURL: string
  /** Empty where somebody else adds it on the way. */
  apiKey: string
  model: string
  temperature: number
  /** False for models that can't be held to answer in JSON. */
  jsonMode: boolean
  /** False for models that know no function tools. */
  advancedCapabilities: boolean
}

export interface PostOptions {
  method: 'POST'
  headers: Record<string, string>
  body: string
  /** What the user's document says by itself, and may say, although somebody has chosen it as a secret. */
  words?: string[]
  signal?: AbortSignal
  timeoutMs?: number
}

export interface AiHttpResponse {
  ok: boolean
  status: number
  statusText: string
  text(): Promise<string>
  json(): Promise<unknown>
}

/** Carries one POST. Rejects when it was aborted, and with an `UnreachableError` when nobody answered. */
export interface AiTransport {
  post(url: string, options: PostOptions): Promise<AiHttpResponse>
}

export class UnreachableError extends Error {
  override name = 'UnreachableError'
}

export const abortError = (message: string): Error =>
  Object.assign(new Error(message), { name: 'AbortError' })

export const httpResponse = (status: number, statusText: string, body: string): AiHttpResponse => ({
  ok: status >= 200 && status < 300,
  status,
  statusText,
  text: async () => body,
  json: async () => JSON.parse(body),
})
