import { readFile, rm } from 'node:fs/promises'
import { fileErrorText } from '../host/file-error-text'
import type { Caller, Host } from '../host/host'
import { writeUserFile } from '../host/write-user-file'

/** Asks where a downloaded file should lie and puts it there; without an answer it goes. */
export async function saveDownload(host: Host, download: string, name: string): Promise<void> {
  const [caller] = host.windows
  try {
    while (caller && (await wantsAnotherPlace(host, caller, download, name)));
  } finally {
    await rm(download, { force: true })
  }
}

async function wantsAnotherPlace(host: Host, caller: Caller, download: string, name: string) {
  const chosen = await host.ask(caller, { kind: 'save-file', title: 'Save file', filters: [], name })
  if (!chosen?.[0]) return false
  try {
    await writeUserFile(host.folder, chosen[0], await readFile(download))
    return false
  } catch (error) {
    return host.ask(caller, {
      kind: 'confirm',
      title: 'The file was not saved',
      text: `${fileErrorText(error)} Nothing was written to ${chosen[0]}.`,
      accept: 'Choose another place',
      cancel: 'Cancel',
    })
  }
}
