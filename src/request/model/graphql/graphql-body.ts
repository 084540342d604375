import { findNodeAtLocation, parseTree } from 'jsonc-parser'
import { fillJsonBraces } from '../../../base/names-in-braces'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'

/** The parts of a GraphQL request, as texts: numbers keep all their digits. */
export interface GraphqlBody {
  query: string
  /** Usually JSON, but whatever the user has typed. */
  variables: string
  operationName?: string
}

/** With a number in place of each variable that stands for a value of any kind: everything else stays where it is. */
const withPlaces = (text: string): string =>
  fillJsonBraces(
    text,
    (_, written) => written,
    (_, written) => '0'.padEnd(written.length),
  )

export function readGraphqlBody(text: string): GraphqlBody {
  const placed = withPlaces(text)
  const value = tryJson(placed)
  const { query, operationName } = isRecord(value) ? value : {}
  const root = parseTree(placed)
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

export const isJsonObject = (text: string): boolean => isRecord(tryJson(withPlaces(text)))
