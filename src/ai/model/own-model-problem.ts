import { clipped } from '../../base/clipped'
import { isRecord, recordOf, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { OwnModel } from './own-model'
import type { Explanation } from './service-failure'

// One sentence for each way in which the user's own model can fail, and what to do about it.

export const explainSilence = ({ address }: OwnModel, reason: string): Explanation => ({
  code: 'network_error',
  message: `Your AI model does not answer at ${address} (${reason}). ${adviceFor(reason)}`,
})

function adviceFor(reason: string): string {
  if (/certificate/i.test(reason))
    return 'Add the certificate to trust in the settings, under "CA certificates".'
  if (/\bproxy\b/i.test(reason)) return 'Check the proxy in the settings.'
  return 'Check that its service is running.'
}

export function explainRefusal(own: OwnModel, status: number, text: string): Explanation {
  const code = status === 401 || status === 403 ? 'authentication' : 'model_connection'
  return { code, message: sentenceFor(own, status, wordsIn(text)), detail: clipped(text, 2000) }
}

function sentenceFor({ model, key }: OwnModel, status: number, words: string): string {
  switch (status) {
    case 401:
    case 403:
      return key
        ? `Your AI model refused the key (HTTP ${status}). Enter it again.`
        : `Your AI model wants a key (HTTP ${status}).`
    case 402:
      return 'Your account at the service of your AI model is used up (HTTP 402).'
    case 404:
      return /model/i.test(words)
        ? `The service does not know the AI model "${model}" (HTTP 404). Check the model's name.`
        : 'There is no AI model at this address (HTTP 404). Check it: many end in "/v1".'
    case 429:
      return 'The service of your AI model is busy, or your limit there is reached (HTTP 429). Wait a moment and retry.'
  }
  if (status >= 500) return `The service of your AI model has failed (HTTP ${status}). Please retry.`
  if (status >= 400) return `Your AI model refused the request (HTTP ${status}). ${words}`.trim()
  return `The address of your AI model leads elsewhere (HTTP ${status}). Enter the one that it leads to: your key is not sent along.`
}

/** What a service says of a refusal: most put it into `error.message`. */
function wordsIn(text: string): string {
  const { error, message, detail } = recordOf(tryJson(text))
  const words =
    (isRecord(error) && textOf(error.message)) || textOf(error) || textOf(message) || textOf(detail)
  return clipped(words.replace(/\s+/g, ' ').trim(), 300)
}
