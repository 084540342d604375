import type { OpenApiDocument } from '../../openapi/document'
import { keyPlaces } from '../../openapi/reading/sign-in'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { lacksCredentials } from '../../request/model/auth/documented-auth'
import { secretsOfAuth } from '../../request/model/auth/secrets-of-auth'
import {
  type CredentialHome,
  type ForeignSecret,
  originOf,
} from '../../request/model/credentials/credential-home'
import { documentOrigins } from '../../request/model/credentials/document-origins'
import { secretVariables } from '../../request/model/secret-variables'
import { homeOfDocument, type Variable } from '../../request/model/variables'
import { environmentOrigin } from '../environment/choose-environment'
import { documentRecords } from '../records/document-records'
import { namesSigningIn } from '../requests/auth-storage'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { originsOf } from './chosen-origins'

interface Sender {
  document: OpenApiDocument
  /** All that its requests could name. */
  variables?: readonly Variable[]
  auth?: AuthConfig
  /** What else it may carry. */
  secrets?: readonly string[]
}

/** Where the credentials of a document's requests belong, as its user has said so far. */
export async function credentialHome(
  documentId: string,
  { document, variables = [], auth = { type: 'none' }, secrets = [] }: Sender,
): Promise<CredentialHome> {
  // Before it is read, nobody seems to have chosen anything.
  await documentRecords.fill(documentId)
  const secret = secretVariables(variables, namesSigningIn()).filter(({ value }) => value.trim())
  const foreign = secret.filter((variable) => !isGiven(variable, documentId))
  const own = [
    ...secret.filter((variable) => !foreign.includes(variable)).map(({ value }) => value.trim()),
    ...secretsOfAuth(auth).filter((text) => !text.includes('{{')),
    ...secrets,
  ]
  const signsIn = own.length > 0 || (auth.type !== 'none' && !lacksCredentials(auth))
  const named = () => [
    ...documentOrigins(document),
    // Collections name their servers so.
    ...variables.flatMap(({ value, serverId }) =>
      serverId === homeOfDocument(documentId) ? (originOf(value) ?? []) : [],
    ),
  ]
  const { name = '', path } = useDocumentStore.getState().documents.find(({ id }) => id === documentId) ?? {}
  return {
    documentId,
    name,
    ...(path && { file: path }),
    origins: [
      ...originsOf(documentId, named, signsIn),
      // Many an environment names its servers by variables.
      ...variables.flatMap((variable) =>
        variable.typedOrigin &&
        variable.typedOrigin === originOf(variable.value) &&
        isGiven(variable, documentId)
          ? [variable.typedOrigin]
          : [],
      ),
    ],
    environments: useVariablesStore.getState().servers.flatMap(({ url }) => environmentOrigin(url) ?? []),
    secrets: own,
    keys: keyPlaces(document),
    foreign: foreign.map(asForeign),
  }
}

/** Whether a document may use a secret variable: it is its own, or its user has given it to the document. */
function isGiven({ serverId, givenTo }: Variable, documentId: string): boolean {
  const environment = useVariablesStore.getState().servers.find(({ id }) => id === serverId)
  return (
    serverId === homeOfDocument(documentId) ||
    Boolean(givenTo?.includes(documentId)) ||
    typeof environment?.chosenFor?.[documentId] === 'string'
  )
}

function asForeign({ id, name, value, serverId }: Variable): ForeignSecret {
  const { url, chosenFor = {} } =
    useVariablesStore.getState().servers.find((each) => each.id === serverId) ?? {}
  // Where a script or a model has led the environment since then, its secrets aren't at home.
  const isMeant = url !== undefined && Object.values(chosenFor).includes(url)
  const origin = isMeant ? environmentOrigin(url) : undefined
  return { id, name: name.trim(), value: value.trim(), ...(origin && { origin }) }
}
