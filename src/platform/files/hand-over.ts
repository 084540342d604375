import { i18n } from '../../locales/i18n'
import { appToaster } from '../../ui-kit/app-toaster'
import { downloadFile } from './download'

/**
 * Makes a file and asks where to save it. Whoever has gone on with something else meanwhile is told that it is ready: a
 * dialog would take the keyboard in the middle of a word.
 */
export async function handOver(make: () => Promise<File>): Promise<void> {
  const moved = new AbortController()
  const waiting = new AbortController()
  for (const event of ['keydown', 'pointerdown'])
    window.addEventListener(event, () => moved.abort(), { capture: true, signal: waiting.signal })
  const file = await make().finally(() => waiting.abort())
  const save = () => downloadFile(file.name, [file], file.type)
  if (!moved.signal.aborted) return save()
  appToaster.create({
    type: 'success',
    title: i18n.t('docs.export.ready', { name: file.name }),
    closable: true,
    duration: Number.POSITIVE_INFINITY,
    action: { label: i18n.t('common.save'), onClick: save },
  })
}
