import { errorText } from '../../base/error-text'
import type { Answer } from '../../bridge/answers'
import type { Services } from '../../bridge/services'

export type WorkspaceHost = Services['workspaceApi']

/** The host keeps the files; without it documents live in the browser and saving downloads them. */
export function workspaceHost(): WorkspaceHost | undefined {
  const host = globalThis.window?.workspaceApi
  return host?.listDocuments ? host : undefined
}

/** The answer of the host, or its failure as an exception. */
export function granted<Fields>(answer: Answer<Fields>): { success: true } & Fields {
  if (!answer.success) throw new Error(answer.error)
  return answer
}

/** A request that failed on its way counts as refused. */
export const answered = <Fields>(request: Promise<Answer<Fields>>): Promise<Answer<Fields>> =>
  request.catch((error) => ({ success: false, error: errorText(error) }) as Answer<Fields>)
