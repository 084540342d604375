import { i18n } from '../../locales/i18n'
import { useImportNoticeStore } from './import-notice-store'
import { importNotice } from './import-texts'

/** Imports files, one import at a time, and says what came of it. */
export async function importAndTell(files: File[]): Promise<void> {
  const { busy, setBusy, report } = useImportNoticeStore.getState()
  if (busy || files.length === 0) return
  setBusy(true)
  try {
    const { importFiles } = await import('./import-files')
    const notice = importNotice(await importFiles(files), i18n.t)
    if (notice) report(notice)
  } finally {
    setBusy(false)
  }
}
