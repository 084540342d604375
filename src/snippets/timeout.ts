import type { SnippetRequest } from './request'

/** How long a program waits, in milliseconds; 0 is for ever. */
export function resolveTimeoutMs({ timeoutMs }: SnippetRequest): number {
  const resolved = timeoutMs ?? 30_000
  if (!Number.isSafeInteger(resolved) || resolved < 0) {
    throw new RangeError('timeoutMs must be a non-negative safe integer')
  }
  return resolved
}

/** Whether the program prints an answer while it arrives: one without a limit may have no end. */
export const printsAsItArrives = (request: SnippetRequest): boolean => resolveTimeoutMs(request) === 0

/** For clients that keep the time in a 32-bit number. */
export function resolveTimeoutWithin32Bits(request: SnippetRequest, problem: string): number {
  const resolved = resolveTimeoutMs(request)
  if (resolved > 2_147_483_647) throw new RangeError(problem)
  return resolved
}

export const curlTimeoutMs = (request: SnippetRequest): number =>
  resolveTimeoutWithin32Bits(request, 'cURL timeoutMs must not exceed 2147483647')
