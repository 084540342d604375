import { isJsonType } from '../../../base/media-type'
import { hasBraces } from '../../../base/names-in-braces'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { isXmlMedia } from '../../../openapi/example-value/xml-text'
import { bodyFileOf, rowOfFile } from '../body-formats'
import { type FormFieldRow, isFormType, parseFormRows } from '../form-rows'
import { readGraphqlBody } from '../graphql/graphql-body'
import { parseJsonOrRequestError } from '../parse-json'
import { heldBack, requestError } from '../request-error'
import { strictJson, withoutComments } from '../strict-json'
import { graphqlOperations, graphqlSyntaxLocation } from './graphql-syntax'
import {
  filledIn,
  filledInHere,
  filledJson,
  filledMessage,
  filledXml,
  isLocalProcess,
  isResolvedByHost,
  type RequestContext,
} from './request-context'

/**
 * A body as typed, the fields of a form that are switched on, or a file alone. JSON is read only to check it: a parsed value has lost
 * the digits of its large numbers.
 */
export type Payload = string | FormFieldRow[] | undefined

const longestBody = 1024 * 1024

export function requestPayload(context: RequestContext): Payload {
  const { request, protocol, t } = context
  const { body, bodyType } = request
  if (isLocalProcess(context)) return undefined
  const file = bodyFileOf(request)
  if (file) return [rowOfFile(file)]
  if (body.length > longestBody) throw requestError('invalid_request', t('debug.errors.bodyTooLarge'))
  if (isFormType(bodyType)) return formFields(context)
  const isHttp = protocol === 'http' || protocol === 'sse'
  const isJson = isHttp ? isJsonType(bodyType) : protocol !== 'websocket'
  const asSent = isHttp ? withoutComments : strictJson
  const written = isJson && !context.isLiteral ? asSent(body) : body
  const fillOther = isXmlMedia(bodyType) ? filledXml : filledIn
  const fill = isJson ? filledJson : protocol === 'websocket' ? filledMessage : fillOther
  const filled = isResolvedByHost(context) ? written : fill(written, context)
  const text = protocol === 'graphql' ? withChosenOperation(filled) : filled
  if (isHttp ? bodyType === 'application/json' : isJson) {
    if (!text.trim()) return undefined
    // {"count": {{count}}} is JSON only when the host has filled it in.
    const isOpen = isResolvedByHost(context) && hasBraces(text)
    if (isOpen) return text
    if (!isHttp) parseJsonOrRequestError(text, t)
    else if (!context.isAsItIs && tryJson(strictJson(text)) === undefined) {
      throw heldBack('invalid_request', t('debug.errors.invalidJson'))
    }
  }
  return text || undefined
}

/** The first counts unless somebody chooses: a server refuses to guess which of several is meant. */
function withChosenOperation(body: string): string {
  const { query, operationName } = readGraphqlBody(body)
  const [first, second] = operationName ? [] : graphqlOperations(query)
  return second ? body.replace(/\}\s*$/, `, "operationName": ${JSON.stringify(first)}}`) : body
}

const formFields = (context: RequestContext): FormFieldRow[] =>
  parseFormRows(context.request.body)
    .filter(({ enabled, key }) => enabled && key)
    .map((row) => ({
      ...row,
      key: filledInHere(row.key, context),
      value: filledInHere(row.value, context),
    }))

/** Fails with the place of the mistake when a GraphQL body can't be understood by any server. */
export function checkGraphqlBody(body: string, { t }: RequestContext): void {
  const payload = parseJsonOrRequestError(body || '{}', t)
  const { query, variables } = isRecord(payload) ? payload : {}
  if (variables !== undefined && !isRecord(variables)) {
    throw requestError('invalid_request', t('debug.errors.graphqlVariables'))
  }
  const mistake = graphqlSyntaxLocation(query)
  if (mistake) throw requestError('invalid_request', t('debug.errors.graphqlSyntax', { ...mistake }))
}
