import { errorText } from '../base/error-text'
import type { Answer } from '../bridge/answers'
import type { Services } from '../bridge/services'

export type WorkspaceHost = Services['workspaceApi']

/** The host keeps the files; without it documents live in the browser and saving downloads them. */
export function workspaceHost(): WorkspaceHost | undefined {
  const host = globalThis.window?.workspaceApi
  return host?.listDocuments ? host : undefined
}

/** A request that failed on its way counts as refused. */
export const answered = <Fields>(request: Promise<Answer<Fields>>): Promise<Answer<Fields>> =>
  request.catch((error) => ({ success: false, error: errorText(error) }) as Answer<Fields>)
