import { base64 } from '../base/base64'
import { granted } from '../bridge/answers'
import { asPayload } from '../bridge/long-text'

/** The files picked for rows of form bodies, by row. A browser tells no paths, so they live as long as the page. */
export const ChosenFormFiles = new Map<string, readonly File[]>()

/**
 * Where the host finds a chosen file, empty where there is none. In a browser tab nobody knows where it lies, maybe on
 * another machine: the host gets a copy.
 */
export async function pathOfChosen(file: File): Promise<string> {
  const { workspaceApi, shellApi } = window
  const path = workspaceApi?.getPathForFile(file) ?? ''
  if (path || shellApi?.seesFilePaths !== false) return path
  const data = new Blob([JSON.stringify(base64(new Uint8Array(await file.arrayBuffer())))])
  return granted(
    await shellApi.keepFile(asPayload<{ name: string; data: string }, 'data'>({ name: file.name, data })),
  ).path
}
