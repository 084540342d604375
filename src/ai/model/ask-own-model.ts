import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { OwnModel } from './own-model'
import { explainRefusal, explainSilence } from './own-model-problem'
import { explanationBody } from './service-failure'
import { fittedAnswer, fittedRequest, type Habit, habitBehind, refusesTools } from './service-habits'
import { type AiHttpResponse, type AiTransport, httpResponse, UnreachableError } from './transport'

export interface OwnModelRequest {
  body: string
  /** What the service was found to refuse; it grows. */
  habits: Set<Habit>
  signal?: AbortSignal
  timeoutMs?: number
}

/**
 * Asks the user's model for whoever speaks to ours. What the service refuses with a clear word is left out and asked
 * again. The key goes to its address alone and never comes back.
 */
export async function askOwnModel(
  own: OwnModel,
  transport: AiTransport,
  { body, habits, ...how }: OwnModelRequest,
): Promise<AiHttpResponse> {
  const request = { ...recordOf(tryJson(body)), model: own.model }
  const headers = {
    'Content-Type': 'application/json',
    ...(own.key && { Authorization: `Bearer ${own.key}` }),
  }
  for (;;) {
    const { body: fitted, names } = fittedRequest(request, habits)
    let response: AiHttpResponse
    try {
      response = await transport.post(`${own.address}/chat/completions`, {
        ...how,
        method: 'POST',
        headers,
        body: JSON.stringify(fitted),
      })
    } catch (error) {
      if (!(error instanceof UnreachableError)) throw error
      return httpResponse(502, 'Bad Gateway', explanationBody(explainSilence(own, error.message)))
    }
    const { status, statusText } = response
    const text = withoutKey(await response.text(), own.key)
    if (response.ok) return httpResponse(status, statusText, fittedAnswer(text, names))
    const habit = habitBehind(status, text, habits, request)
    if (habit) {
      habits.add(habit)
      continue
    }
    const explanation = explainRefusal(own, status, text)
    if (!refusesTools(status, text, request)) {
      return httpResponse(status, statusText, explanationBody(explanation))
    }
    const detail = `This model does not support tools: ${explanation.detail}`
    return httpResponse(400, 'Bad Request', explanationBody({ ...explanation, detail }))
  }
}

/** Some services repeat the key that they refuse. A short one is a word that stands for none. */
const withoutKey = (text: string, key: string): string =>
  key.length < 8 ? text : text.replaceAll(key, '[redacted]')
