/*
 * Builds the nodes below an operation: its parameters, its request body and its responses, each
 * with the content types it offers. Every id starts with the operation's pointer and grows by one
 * part a level, so the details of different operations stay apart. Malformed members are skipped
 * without a warning, and a heading for parameters or responses appears only if something stands
 * under it.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { sortTreeNodes } from '../../base/tree'
import type { NavigationMetadata, NavigationNode } from './node'
import { encodePointer, readRecords, readText } from './read-members'

/** What the documentation lists below an operation; `pointer` is the operation's own. */
export function operationDetails(operation: JsonObject, pointer: string): NavigationNode[] {
  const details: NavigationNode[] = []
  const parameters = parameterNodes(operation.parameters, `${pointer}/parameters`)
  if (parameters.length > 0) {
    details.push(
      detail('Parameters', `${pointer}/parameters`, { kind: 'parameters' }, sortTreeNodes(parameters)),
    )
  }
  const { requestBody } = operation
  // A body that is an object is listed even without content; it then has no children.
  if (isRecord(requestBody)) {
    const metadata = {
      ...describe(requestBody),
      required: requestBody.required === true,
      kind: 'request-body' as const,
    }
    const at = `${pointer}/requestBody`
    details.push(detail('Request Body', at, metadata, contentNodes(requestBody.content, at)))
  }
  // Entries that are no objects are left out, and the status code serves as both name and last
  // part of the id.
  const responses = readRecords(operation.responses).map(([statusCode, response]) => {
    const at = `${pointer}/responses${encodePointer(statusCode)}`
    const metadata = { ...describe(response), statusCode, kind: 'response' as const }
    return detail(statusCode, at, metadata, contentNodes(response.content, at))
  })
  if (responses.length > 0) {
    details.push(detail('Responses', `${pointer}/responses`, { kind: 'responses' }, sortTreeNodes(responses)))
  }
  return details
}

const describe = (value: JsonObject) => ({ description: readText(value.description) })

/**
 * The pointer doubles as the id, and the children key is left out when there are none.
 */
const detail = (
  name: string,
  pointer: string,
  metadata: NavigationMetadata,
  children: NavigationNode[],
): NavigationNode => ({
  id: pointer,
  name,
  ...(children.length > 0 && { children }),
  metadata: { ...metadata, pointer },
})

function parameterNodes(parameters: unknown, pointer: string): NavigationNode[] {
  if (!Array.isArray(parameters)) return []
  return parameters.flatMap((parameter) => {
    // A reference has no name to show.
    const name = isRecord(parameter) && readText(parameter.name)
    // Place and name both go into the id, as in "path%3Aid", because a path and a query parameter
    // may share a name. The pointer in the metadata is that of the whole list.
    const paramIn = isRecord(parameter) && readText(parameter.in)
    if (!name || !paramIn) return []
    const required = parameter.required === true
    return {
      id: pointer + encodePointer(`${paramIn}:${name}`),
      name,
      metadata: { ...describe(parameter), paramIn, required, pointer, kind: 'parameter' as const },
    }
  })
}

/**
 * Only the keys are read, so a content type is listed whatever its value is.
 */
const contentNodes = (content: unknown, pointer: string): NavigationNode[] =>
  isRecord(content)
    ? Object.keys(content).map((contentType) =>
        detail(
          contentType,
          `${pointer}/content${encodePointer(contentType)}`,
          { contentType, kind: 'content' },
          [],
        ),
      )
    : []
