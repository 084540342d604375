import { isRecord, recordOf } from '../../base/record'
import type { MediaType, RequestBody, Response } from '../../openapi/document'
import type { ScanBody, ScanMedia, ScanResponse } from './records'

// A scan lists media types and responses where OpenAPI has maps of them.

const toList = (content: unknown): ScanMedia[] =>
  Object.entries(recordOf(content)).map(([mediaType, media]) => ({ mediaType, ...recordOf(media) }))

const toMap = (content: readonly ScanMedia[]): Record<string, MediaType> =>
  Object.fromEntries(content.map(({ mediaType, ...media }) => [mediaType, media]))

export const toScanBody = (body: RequestBody): ScanBody => ({ ...body, content: toList(body.content) })

export const fromScanBody = (body: ScanBody): RequestBody => ({ ...body, content: toMap(body.content) })

export const toScanResponses = (responses: unknown): ScanResponse[] =>
  Object.entries(recordOf(responses)).map(([statusCode, value]) => {
    const response = recordOf(value)
    return {
      statusCode,
      ...response,
      ...(isRecord(response.content) && { content: toList(response.content) }),
    } as ScanResponse
  })

export const fromScanResponses = (responses: readonly ScanResponse[]): Record<string, Response> =>
  Object.fromEntries(
    responses.map(({ statusCode, ...response }) => [
      statusCode,
      { ...response, ...(response.content && { content: toMap(response.content) }) } as Response,
    ]),
  )
