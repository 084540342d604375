import { inBraces, namesInBraces } from '../../base/names-in-braces'
import { isRecord, type JsonObject, recordOf, textOf } from '../../base/record'
import type { Operation } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { sameValue } from '../../openapi/text/same-value'
import { operationForOthers, type Writer, withFilesBeside } from '../../request/model/operation-for-others'
import { requestProtocols } from '../../request/model/request-protocols'
import { relativeRequestPath } from '../../request/model/request-url'
import { moveToServer, serverOf } from '../../request/model/sending/request-server'
import { isSpecServer } from '../../request/model/server-rows'
import type { DebugSession } from '../session/debug-session'
import { sharedSettings } from '../session/follow-settings'
import { buildEditedOperation } from '../session/model/build-operation'
import { describedRequest, findTarget } from '../session/open-request'

/**
 * What was edited of the object in which an operation holds its connection and its messages. Members that nobody has
 * changed are missing; those that are gone are undefined.
 */
export function editedSettings(
  session: Pick<
    DebugSession,
    'documentId' | 'protocol' | 'parsed' | 'validServers' | 'isOwn' | 'buildOperation'
  >,
  place: EndpointLocation,
): JsonObject {
  const { documentId, protocol, parsed, validServers } = session
  const target = { documentId, ...place }
  const found = findTarget(target, parsed.doc)
  // One that is its document's has other ids each time, and nothing to tell.
  if (protocol === 'http' || !found || !session.isOwn()) return {}
  const key = `x-${protocol}`
  const untouched = describedRequest(target, found)
  const before = recordOf(buildEditedOperation(found.op, protocol, untouched, sharedSettings())[key])
  const now = recordOf(session.buildOperation()[key])
  const names = [...new Set([...Object.keys(before), ...Object.keys(now)])]
  const edited = names.filter((name) => !sameValue(now[name], before[name], false))
  const settings: JsonObject = Object.fromEntries(edited.map((name) => [name, now[name]]))

  const { urlMember = '' } = requestProtocols[protocol]
  if (!(urlMember in settings)) return settings
  // An environment leads the request elsewhere, and says nothing of where the API is.
  const pathOf = (url: string) => relativeRequestPath(url, serverOf(url, validServers)?.url)
  const url = textOf(now[urlMember])
  const home = found.servers.find(isSpecServer)
  const { [urlMember]: _, ...others } = settings
  if (pathOf(url) === pathOf(textOf(before[urlMember]))) return others
  const left = serverOf(url, validServers)?.url
  return { ...settings, [urlMember]: (home && left && moveToServer(protocol, url, home, left)) || url }
}

/** A new password takes the name of the one that stood in its place: its readers have their own anyway. */
function withFreeNames(
  { secrets = new Map(), kept = new Map(), isTaken = () => false, ...writer }: Writer,
  written: JsonObject,
  edited: JsonObject,
): Writer {
  const left = JSON.stringify(Object.entries(written).filter(([member]) => !(member in edited)))
  const free = namesInBraces(JSON.stringify(written)).filter((name) => !left.includes(inBraces(name)))
  const said = JSON.stringify(edited)
  const isGone = (value: string, name = '') => free.includes(name) && !said.includes(value)
  return {
    ...writer,
    secrets: new Map([...secrets].map(([value, name]) => [value, isGone(value, name) ? undefined : name])),
    kept: new Map([...kept].filter(([value, name]) => !isGone(value, name))),
    isTaken: (name) => !free.includes(name) && isTaken(name),
  }
}

/** The operation with them, as others may read it. */
export function withSettings(
  operation: Operation,
  key: string,
  edited: JsonObject,
  writer: Writer = {},
): Operation {
  const written = operation[key]
  if (!isRecord(written)) return operation
  const open = recordOf(operationForOthers({ [key]: edited }, withFreeNames(writer, written, edited))[key])
  // The document may have had no place of its own when these were written.
  const settings = Object.entries(withFilesBeside(writer.file, { ...written, ...open }))
  return { ...operation, [key]: Object.fromEntries(settings.filter(([, value]) => value !== undefined)) }
}
