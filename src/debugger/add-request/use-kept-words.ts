import { useMemo, useState } from 'react'
import { isTelling } from '../../base/known-secrets'
import { inBraces, namesInBraces } from '../../base/names-in-braces'
import { uniqueName } from '../../base/unique-name'
import { useDocumentStore } from '../../documents/use-document-store'
import { addToDocument } from '../../documents/variables/add-to-document'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Operation } from '../../openapi/document'
import type { WordKeeper } from '../../reference/definition/open-text'
import { isSecretVariable, isWithinReach } from '../../request/model/variables'

/** A value and the name of its variable */
type Word = [value: string, name: string]

const secretWords = (documentId: string): Word[] =>
  useVariablesStore
    .getState()
    .variables.filter((variable) => isSecretVariable(variable) && isWithinReach(variable, documentId))
    .map(({ value, name }) => [value.trim(), name.trim()])

/**
 * What a request's user keeps from the readers of its document, where only he can tell that it is a secret.
 *
 * @param written the operation as it stands there: what fills a variable in it was kept before
 */
export function useKeptWords(documentId: string, written?: Operation) {
  const [kept, setKept] = useState<WordKeeper['kept']>(() => {
    const names = namesInBraces(JSON.stringify(written ?? {}))
    // "admin" is his name as well as his password, while "4711" is hardly anything else.
    const isKept = (value: string) => isTelling(value) || /\d{3}/.test(value)
    return new Map(secretWords(documentId).filter(([value, name]) => isKept(value) && names.includes(name)))
  })
  /** A document may have variables whose values are somebody else's. */
  const isTaken = (name: string) =>
    useDocumentStore
      .getState()
      .documents.some(({ id, value }) => id === documentId && value.includes(inBraces(name)))
  const keeper = useMemo(
    (): WordKeeper => ({
      kept,
      toggle(word, wanted = 'secret') {
        const others = new Map(kept)
        if (!others.delete(word)) {
          const taken = [...secretWords(documentId), ...kept]
          const known = taken.find(([value]) => value === word)?.[1]
          const isOther = (name: string) => taken.some((each) => each[1] === name) || isTaken(name)
          others.set(word, known ?? uniqueName(wanted, isOther))
        }
        setKept(others)
      },
    }),
    [kept],
  )
  return {
    keeper,
    isTaken,
    /**
     * Its own requests still send them, and the next time nobody has to choose again.
     *
     * @param given names that other secrets have got, so that another operation has the same for the same one
     */
    remember(given: ReadonlyMap<string, string>) {
      const known = secretWords(documentId)
      const added = [...given, ...kept].filter(
        ([word, name]) => !known.some((each) => each[0] === word || each[1] === name),
      )
      const variables = added.map(([value, name]) => ({ name, value, secret: true }))
      if (variables.length > 0) addToDocument(documentId, variables)
    },
  }
}
