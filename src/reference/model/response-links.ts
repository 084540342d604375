import { recordOf, textOf } from '../../base/record'
import type { Response } from '../../openapi/document'
import { follow } from '../../openapi/references/resolve-reference'
import { displayValue } from './display-value'

export interface ResponseLink {
  name: string
  /** The operation that can be called next, by its id or its place. */
  target: string
  /** What it is called with: "$response.body#/id" is taken from the answer. */
  parameters: [name: string, value: string][]
  description: string
}

export const responseLinks = ({ links }: Response, document: unknown): ResponseLink[] =>
  Object.entries(recordOf(links)).map(([name, written]) => {
    const { operationId, operationRef, parameters, requestBody, description } = recordOf(
      follow(written, document),
    )
    const body = requestBody === undefined ? {} : { body: requestBody }
    return {
      name,
      target: textOf(operationId) || textOf(operationRef),
      parameters: Object.entries({ ...recordOf(parameters), ...body }).map(([key, value]) => [
        key,
        displayValue(value),
      ]),
      description: textOf(description),
    }
  })
