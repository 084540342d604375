/*
 * Offers an operation as client code, in a menu by language and client. clientCodeMenu only lays
 * out the entries; the program is generated by programFor when one is selected, so opening the
 * menu generates nothing.
 */
import { errorText } from '../../base/error-text'
import type { OpenApiDocument } from '../../openapi/document'
import { digitsOf } from '../../openapi/exact-json'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import { operationProgram } from '../../reference/model/request-example'
import type { Translate } from '../../request/model/translate'
import { clientCodeGroups, clientLabel } from '../../snippets/client-code'
import { showErrorToast } from '../../ui-kit/app-toaster'
import type { ContextMenuItem } from '../../ui-kit/context-menu'
import { copyText } from '../../ui-kit/copy-text'

/** The program that the reference shows, too. */
export function programFor(
  document: OpenApiDocument,
  place: EndpointLocation,
  target: { language: string; client: string },
): string {
  // The operation must exist at this place, as the assertion does not check it. The menu ensures
  // that by disabling itself otherwise.
  const program = operationProgram(
    document,
    { ...place, raw: findOperation(document, place)!.operation },
    undefined,
    target,
  )
  // Puts back the digits that the document has, where a number was too long to survive as a
  // JavaScript number.
  return digitsOf(document)(program)
}

/** An entry for each language and client: it copies the operation as a program. */
export function clientCodeMenu(
  document: OpenApiDocument | null,
  { path, method }: { path?: string | undefined; method?: string | undefined },
  t: Translate,
): Pick<ContextMenuItem, 'disabled' | 'items'> {
  // Returns a handler and does nothing yet. The assertions hold because the menu is disabled
  // unless document, path and method lead to an operation.
  const copy = (language: string, client: string) => () => {
    try {
      void copyText(programFor(document!, { path: path!, method: method! }, { language, client }))
    } catch (error) {
      // An operation that cannot be turned into a program ends in a toast, not in an uncaught
      // error of the click handler.
      showErrorToast(t('apiNavigator.clientCodeFailed'), errorText(error), 'client-code')
    }
  }
  const exists = path && method && findOperation(document, { path, method })
  // A language with one client is itself the entry that copies. With several it opens a submenu,
  // whose keys look like "shell:curl".
  return {
    disabled: !exists,
    items: clientCodeGroups().map(({ language, label, clients }) => ({
      key: language,
      label,
      ...(clients.length === 1
        ? { onSelect: copy(language, clients[0]!) }
        : {
            items: clients.map((client) => ({
              key: `${language}:${client}`,
              label: clientLabel(client),
              onSelect: copy(language, client),
            })),
          }),
    })),
  }
}
