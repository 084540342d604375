/*
 * Holds one language and client for all code examples below the provider and keeps them in
 * storage. The stored choice is read at mount, matched against the known groups on its way to the
 * consumers, and written back after each change. Components reach it through useCodePreferences,
 * which throws outside the provider.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { clientCodeGroups } from '../../snippets/client-code'
import { forgivingStorage } from '../../ui-kit/forgiving-storage'

interface CodeTarget {
  language: string
  client: string
}

interface CodePreferences extends CodeTarget {
  /** Those of the language. */
  clients: string[]
  chooseLanguage: (language: string) => void
  chooseClient: (client: string) => void
}

const storageKey = 'kre-oas-code-prefs'

/**
 * Built once when the module loads. The first group and its first client serve as fallbacks, so
 * neither list may be empty.
 */
export const languageGroups = clientCodeGroups()

const Preferences = createContext<CodePreferences | undefined>(undefined)

/** The language and client of all programs of a viewer, as the reader last chose them. */
export function CodePreferencesProvider({ children }: { children: ReactNode }) {
  // Passed as a function, so storage is read for the first render only.
  const [chosen, setChosen] = useState(storedTarget)
  useEffect(() => forgivingStorage.setItem(storageKey, JSON.stringify(chosen)), [chosen])
  const preferences = useMemo(() => {
    const clientsOf = (name: string) => languageGroups.find(({ language }) => language === name)?.clients
    // A stored language may no longer be known. The first group then steps in for consumers, while
    // the chosen value itself stays as it is until the reader chooses anew.
    const isKnown = clientsOf(chosen.language) !== undefined
    const language = isKnown ? chosen.language : languageGroups[0]!.language
    const clients = clientsOf(language)!
    return {
      language,
      clients,
      client: clients.includes(chosen.client) ? chosen.client : clients[0]!,
      // Clients belong to a language, so a new language starts with its own first client.
      chooseLanguage: (next: string) => setChosen({ language: next, client: clientsOf(next)?.[0] ?? '' }),
      // Pairs the client with the language in effect, which may be the fallback and not the chosen
      // one.
      chooseClient: (client: string) => setChosen({ language, client }),
    }
  }, [chosen])
  return <Preferences value={preferences}>{children}</Preferences>
}

export function useCodePreferences(): CodePreferences {
  const preferences = useContext(Preferences)
  if (!preferences) throw new Error('Code examples require a CodePreferencesProvider.')
  return preferences
}

/**
 * Checks only the shape of what was stored; whether the names are known is settled in the
 * provider. Anything else gives shell with curl.
 */
function storedTarget(): CodeTarget {
  const stored = tryJson(forgivingStorage.getItem(storageKey) ?? '')
  if (isRecord(stored) && typeof stored.language === 'string' && typeof stored.client === 'string') {
    return { language: stored.language, client: stored.client }
  }
  return { language: 'shell', client: 'curl' }
}
