/*
 * Maps each secret value that the page knows to the name of a variable within the document's
 * reach, or to undefined where none holds it. The hook gathers them after the first drawing and
 * again for another document id.
 */
import { useEffect, useState } from 'react'
import { secretsOfPage } from '../../platform/secrets-of-page'
import type { NamedSecrets } from '../../request/model/operation-for-others'
import { secretVariables } from '../../request/model/secret-variables'
import { isWithinReach } from '../../request/model/variables'
import { namesSigningIn } from '../requests/auth-storage'
import { useVariablesStore } from './variables-store'

/** All that the page knows to be secret, with the document's variables whose values these are. */
async function namedSecrets(documentId: string): Promise<NamedSecrets> {
  const secrets = new Map<string, string | undefined>(
    [...(await secretsOfPage())].map((value) => [value, undefined]),
  )
  const { variables } = useVariablesStore.getState()
  for (const variable of secretVariables(variables, namesSigningIn())) {
    const value = variable.value.trim()
    // Adds no values, only names to those already known; where two variables share a value, the
    // later name stays.
    if (secrets.has(value) && isWithinReach(variable, documentId)) secrets.set(value, variable.name.trim())
  }
  return secrets
}

/** Undefined until all are known: nothing may be written before. */
export function useNamedSecrets(documentId: string): NamedSecrets | undefined {
  const [secrets, setSecrets] = useState<NamedSecrets>()
  useEffect(() => {
    // Keeps an answer that comes after unmounting, or for an earlier document id, from being taken
    // over.
    let isWanted = true
    void namedSecrets(documentId).then((known) => isWanted && setSecrets(known))
    return () => {
      isWanted = false
    }
  }, [documentId])
  return secrets
}
