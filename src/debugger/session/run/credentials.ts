import { credentialHome } from '../../../documents/credentials/credential-home'
import { askForCredentials } from '../../../documents/credentials/credential-questions'
import { isCredentialHeader } from '../../../openapi/secrets/credential-header'
import type { CredentialHome } from '../../../request/model/credentials/credential-home'
import { credentialWish, keptAtHome, type Leaving } from '../../../request/model/credentials/credential-wish'
import { requestError } from '../../../request/model/request-error'
import type { RequestContext } from '../../../request/model/sending/request-context'
import type { Headers } from '../../../request/model/sending/request-headers'
import type { RequestSource } from './request-context'

/** Where the credentials of a request may go, those among its headers included. */
export const homeOfRequest = (
  { documentId, parsed }: RequestSource,
  { variables, auth }: RequestContext,
  headers: Headers,
): Promise<CredentialHome> =>
  credentialHome(documentId, {
    document: parsed().doc,
    variables,
    auth,
    secrets: Object.entries(headers).flatMap(([name, value]) =>
      isCredentialHeader(name, value) ? [value] : [],
    ),
  })

/** Watches over credentials where the page sends by itself; else the host does. Fails where its user says no. */
export async function letPass(
  { url, text }: Pick<Leaving, 'url' | 'text'>,
  headers: Headers,
  home: CredentialHome,
): Promise<void> {
  const header = Object.entries(headers).map(([key, value]) => ({ key, value }))
  const wish = await credentialWish({ url, text, header }, home)
  if (wish && !(await askForCredentials(wish))) throw requestError('credentials_kept', keptAtHome(wish))
}
