import { answering, answeringWrite } from '../answering'
import type { Caller, Host } from '../host'
import { RecordFiles } from './record-files'
import { WorkingPage } from './working-page'

/**
 * What the user has made, for the one page that works with it.
 *
 * @param beforeDeletion deletes what else belongs to documents whose folders bear these names
 */
export function serveRecords(host: Host, beforeDeletion?: (folders: string[]) => Promise<void>): RecordFiles {
  const workingPage = new WorkingPage()
  host.handle('records:work-here', ({ patienceMs }, caller) => workingPage.grant(caller, patienceMs))
  host.handle('records:take-over', (_, caller) => workingPage.takeOver(caller))
  host.handle('records:giving-way', (_, caller) => workingPage.hears(caller))

  const files = new RecordFiles(host.folder)
  files
    .forget(undefined, beforeDeletion)
    .catch((error) => console.error('[records] what was removed could not be deleted:', error))
  /** One that hung and lost its place must not write over what has been made since. */
  const forWorkingPage = <Fields>(caller: Caller, work: () => Promise<Fields>) =>
    answeringWrite(async () => {
      if (!workingPage.is(caller)) throw new Error('Korrindal is in use on another page.')
      return work()
    })
  host.handle('records:read', ({ kinds, document }) => answering(() => files.read(kinds, document)))
  host.handle('records:write', ({ records }, caller) => forWorkingPage(caller, () => files.write(records)))
  host.handle('records:bring', ({ records }, caller) =>
    forWorkingPage(caller, async () => ({ taken: await files.bring(records) })),
  )
  host.handle('records:forget', ({ document }, caller) =>
    forWorkingPage(caller, () => files.forget(document, beforeDeletion)),
  )
  return files
}
