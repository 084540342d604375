import { findNodeAtLocation, parseTree } from 'jsonc-parser'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'

/** The parts of a GraphQL request, as texts: numbers keep all their digits. */
export interface GraphqlBody {
  query: string
  /** Usually JSON, but whatever the user has typed. */
  variables: string
  operationName?: string
}

export function readGraphqlBody(text: string): GraphqlBody {
  const value = tryJson(text)
  const { query, operationName } = isRecord(value) ? value : {}
  const root = parseTree(text)
  const variables = root && findNodeAtLocation(root, ['variables'])
  return {
    query: typeof query === 'string' ? query : '',
    variables: !variables
      ? ''
      : variables.type === 'string'
        ? String(variables.value)
        : text.slice(variables.offset, variables.offset + variables.length).replaceAll('\n  ', '\n'),
    ...(typeof operationName === 'string' && { operationName }),
  }
}

export function writeGraphqlBody({ query, variables, operationName }: GraphqlBody): string {
  const members = [
    `"query": ${JSON.stringify(query)}`,
    // JSON has no line ends within its texts.
    `"variables": ${isJsonObject(variables) ? variables.trim().replaceAll('\n', '\n  ') : JSON.stringify(variables)}`,
    operationName && `"operationName": ${JSON.stringify(operationName)}`,
  ]
  return `{\n  ${members.filter(Boolean).join(',\n  ')}\n}`
}

export const isJsonObject = (text: string): boolean => isRecord(tryJson(text))
