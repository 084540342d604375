/*
 * Resolves a reference against the folder of the active document, opens that file and then moves
 * to the place named after the hash. Without a path or a usable name it does nothing, and a failed
 * opening ends in a toast.
 */
import { i18n } from '../../locales/i18n'
import { fragmentKeys } from '../../openapi/json-pointer'
import { nameIn } from '../../openapi/reading/other-files'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { documentPath } from '../document-location'
import { useDocumentStore } from '../use-document-store'
import { showInText } from './document-problems'

/** Opens a file that the text on the screen refers to, at the place to which it leads. */
export async function openReferredFile(reference: string): Promise<void> {
  const { activeId, openPaths } = useDocumentStore.getState()
  const path = documentPath(activeId ?? '')
  const name = path && nameIn('', reference)
  if (!name) return
  // Finds the last slash or backslash, so C:\shop\api.yaml gives the folder C:\shop\ and the name
  // a/b.yaml becomes a\b.yaml.
  const [separator = ''] = /[/\\](?=[^/\\]*$)/.exec(path) ?? []
  const folder = path.slice(0, path.lastIndexOf(separator) + 1)
  const [failure] = (await openPaths([folder + name.replaceAll('/', separator)])).failures
  if (failure) return showErrorToast(i18n.t('import.fail.open'), `${name}: ${failure.error}`, 'referred-file')
  const keys = fragmentKeys(reference.split('#')[1] ?? '')
  showInText(keys.length > 0 ? keys : { line: 1, column: 1 })
}
