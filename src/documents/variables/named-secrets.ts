import { useEffect, useState } from 'react'
import { secretsOfPage } from '../../platform/secrets-of-page'
import type { NamedSecrets } from '../../request/model/operation-for-others'
import { secretVariables } from '../../request/model/secret-variables'
import { namesSigningIn } from '../requests/auth-storage'
import { useVariablesStore } from './variables-store'

/** All that the page knows to be secret, with the variables whose values these are. */
export async function namedSecrets(): Promise<NamedSecrets> {
  const secrets = new Map<string, string | undefined>(
    [...(await secretsOfPage())].map((value) => [value, undefined]),
  )
  for (const { name, value } of secretVariables(useVariablesStore.getState().variables, namesSigningIn())) {
    if (secrets.has(value.trim())) secrets.set(value.trim(), name.trim())
  }
  return secrets
}

/** Undefined until all are known: nothing may be written before. */
export function useNamedSecrets(): NamedSecrets | undefined {
  const [secrets, setSecrets] = useState<NamedSecrets>()
  useEffect(() => {
    let isWanted = true
    void namedSecrets().then((known) => isWanted && setSecrets(known))
    return () => {
      isWanted = false
    }
  }, [])
  return secrets
}
