import { isRecord, recordOf } from '../../base/record'
import type { MediaType, RequestBody, Response } from '../../openapi/document'
import { isReference } from '../../openapi/references/resolve-reference'
import type { ScanBody, ScanMedia, ScanResponse } from './records'

// A scan lists media types and responses where OpenAPI has maps of them.

const toList = (content: unknown): ScanMedia[] =>
  Object.entries(recordOf(content)).map(([mediaType, media]) => ({ mediaType, ...recordOf(media) }))

const toMap = (content: readonly ScanMedia[]): Record<string, MediaType> =>
  Object.fromEntries(content.map(({ mediaType, ...media }) => [mediaType, media]))

export const toScanBody = (body: RequestBody): ScanBody => ({ ...body, content: toList(body.content) })

/** What a reference means is said where it leads; nothing may stand beside it. */
export const fromScanBody = ({ content, ...body }: ScanBody): RequestBody =>
  isReference(body) ? body : { ...body, content: toMap(content) }

/** The responses of an operation, without the words that people and tools keep beside them. */
export const responseEntries = (responses: unknown): [status: string, response: unknown][] =>
  Object.entries(recordOf(responses)).filter(([status]) => !status.startsWith('x-'))

export function toScanResponse(statusCode: string, value: unknown): ScanResponse {
  const response = recordOf(value)
  return {
    statusCode,
    ...response,
    ...(isRecord(response.content) && { content: toList(response.content) }),
  } as ScanResponse
}

export const toScanResponses = (responses: unknown): ScanResponse[] =>
  responseEntries(responses).map(([status, response]) => toScanResponse(status, response))

export const fromScanResponses = (responses: readonly ScanResponse[]): Record<string, Response> =>
  Object.fromEntries(
    responses.map(({ statusCode, ...response }) => [
      statusCode,
      { ...response, ...(response.content && { content: toMap(response.content) }) } as Response,
    ]),
  )
