import { isRecord, type JsonObject } from '../../../base/record'
import { isSecretValue } from '../../../base/secret-name'
import { uniqueName } from '../../../base/unique-name'
import { withoutSecrets } from '../../secrets/without-secrets'
import { expandVariables } from '../expand-variables'
import type { SourceApi, SourceAuth, SourceRequest, SourceResponse } from '../source-api'
import type { Warnings } from '../warnings'
import { readAuth } from './read-auth'
import { readBody } from './read-body'
import { fieldsOf, recordsOf, textOf } from './read-fields'
import { readUrl } from './read-url'

interface Folder {
  tag?: string
  auth?: SourceAuth | null
}

/** A collection of format 2.0 or 2.1, with everything that lies in its folders. */
export function readCollection(text: string, warnings: Warnings): SourceApi {
  const collection: unknown = JSON.parse(text)
  if (!isRecord(collection)) throw new Error('This is no Postman collection.')
  const info = isRecord(collection.info) ? collection.info : {}
  const variables = readVariables(collection.variable)
  const tags = new Map<string, JsonObject>()
  const requests: SourceRequest[] = []

  const read = (items: unknown, folder: Folder) => {
    for (const [order, item] of recordsOf(items).entries()) {
      if (hasScripts(item)) warnings.add('Scripts are not part of a document', textOf(item.name))
      if (item.request !== undefined) requests.push({ ...readItem(item, folder, variables, warnings), order })
      if (!Array.isArray(item.item)) continue
      for (const [name, value] of readVariables(item.variable))
        if (!variables.has(name)) variables.set(name, value)
      const auth = readAuth(item.auth, variables)
      read(item.item, {
        tag: addTag(item, order, folder.tag, tags),
        auth: auth === undefined ? folder.auth : auth,
      })
    }
  }
  if (hasScripts(collection)) warnings.add('Scripts are not part of a document', textOf(info.name))
  read(collection.item, { auth: readAuth(collection.auth, variables) })

  return {
    title: textOf(info.name).trim() || 'Postman Collection',
    description: textOf(info.description),
    version: readVersion(info.version),
    tags: [...tags.values()],
    requests,
    variables,
  }
}

const hasScripts = ({ event }: JsonObject): boolean =>
  recordsOf(event).some(({ script }) => isRecord(script) && /\S/.test([script.exec].flat().join('')))

function readVariables(given: unknown): Map<string, string> {
  return new Map(
    recordsOf(given)
      .filter(
        ({ disabled, type, value }) =>
          !disabled && type !== 'secret' && value !== null && value !== undefined,
      )
      .map(({ key, id, value }): [string, string] => [textOf(key ?? id).trim(), String(value)])
      .filter(([name, value]) => name && value && !isSecretValue(name, value)),
  )
}

/** Two folders may share a name in the collection, but not in the document. */
function addTag(
  { name, description }: JsonObject,
  order: number,
  parent: string | undefined,
  tags: Map<string, JsonObject>,
): string {
  const shown = textOf(name).trim() || 'Folder'
  const wanted = parent !== undefined && tags.has(shown) ? `${parent} / ${shown}` : shown
  const unique = uniqueName(wanted, (tag) => tags.has(tag), ' ')
  const about = withoutSecrets(textOf(description))
  tags.set(unique, {
    name: unique,
    ...(unique !== shown && { 'x-displayName': shown }),
    ...(about && { description: about }),
    ...(parent !== undefined && { parent }),
    'x-order': order,
  })
  return unique
}

function readItem(
  item: JsonObject,
  folder: Folder,
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): SourceRequest {
  const request: JsonObject = isRecord(item.request) ? item.request : { url: item.request }
  const auth = readAuth(request.auth, variables)
  const effective = auth === undefined ? folder.auth : auth
  const name = textOf(item.name).trim()
  const description = textOf(request.description) || textOf(item.description)
  const headers = fieldsOf(request.header)
  return {
    ...(name && { name }),
    ...(description && { description }),
    ...(folder.tag && { folder: folder.tag }),
    method: expandVariables(textOf(request.method), variables).trim() || 'GET',
    ...readUrl(request.url),
    headers,
    body: readBody(request.body, name, warnings),
    auth: effective,
    responses: recordsOf(item.response).map(readResponse),
  }
}

function readResponse(response: JsonObject): SourceResponse {
  const status = Number(response.code)
  return {
    name: textOf(response.name) || textOf(response.status),
    ...(Number.isInteger(status) && { status }),
    headers: fieldsOf(response.header),
    text: textOf(response.body),
  }
}

function readVersion(version: unknown): string {
  if (!isRecord(version)) return textOf(version)
  return [version.major, version.minor, version.patch].map((part) => part ?? 0).join('.')
}
