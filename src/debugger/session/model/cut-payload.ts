const longestPayload = 64 * 1024

/** A payload as a list of thousands can hold it: a value stays a value unless its text is too long. */
export function cutPayload(data: unknown): unknown {
  const text = payloadText(data)
  return text.length > longestPayload ? `${text.slice(0, longestPayload)}… [payload truncated]` : data
}

export const payloadText = (data: unknown): string =>
  typeof data === 'string' ? data : (JSON.stringify(data) ?? '')
