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
  const chosen = await host.ask(caller, {
    kind: 'save-file',
    title: 'hostQuestions.saveFile',
    filters: [],
    name,
  })
  if (!chosen?.[0]) return false
  try {
    await writeUserFile(host.folder, chosen[0], await readFile(download))
    caller.send('shell:saved', { path: chosen[0] })
    return false
  } catch (error) {
    return host.ask(caller, {
      kind: 'confirm',
      title: 'hostQuestions.notSaved.title',
      text: 'hostQuestions.notSaved.text',
      accept: 'hostQuestions.notSaved.accept',
      values: { problem: fileErrorText(error), path: chosen[0] },
    })
  }
}
