import { useMemo, useState } from 'react'
import { isTelling } from '../../base/known-secrets'
import { inBraces, namesInBraces } from '../../base/names-in-braces'
import { isPlainWord } from '../../base/plain-word'
import { isPasswordName } from '../../base/secret-name'
import { uniqueName } from '../../base/unique-name'
import { useDocumentStore } from '../../documents/use-document-store'
import { addToDocument } from '../../documents/variables/add-to-document'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Operation } from '../../openapi/document'
import type { WordKeeper } from '../../reference/definition/open-text'
import { isSecretVariable, isWithinReach, type Variable } from '../../request/model/variables'

/** A value and the name of its variable */
type Word = [value: string, name: string]

const variablesOf = (documentId: string): Variable[] =>
  useVariablesStore.getState().variables.filter((variable) => isWithinReach(variable, documentId))

const secretWords = (documentId: string): Word[] =>
  variablesOf(documentId)
    .filter(isSecretVariable)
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
  const hasVariable = (name: string) => variablesOf(documentId).some((each) => each.name.trim() === name)
  /** A document may have variables whose values are somebody else's. */
  const isTaken = (name: string) =>
    hasVariable(name) ||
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
          const isOther = (name: string) => [...kept.values()].includes(name) || isTaken(name)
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
      const known = secretWords(documentId).map(([value]) => value)
      // The name of a coin is a word in all that is read and written from then on.
      const telling = [...given].filter(([value, name]) => isPasswordName(name) || !isPlainWord(value))
      const added = [...telling, ...kept].filter(
        ([value, name]) => !known.includes(value) && !hasVariable(name),
      )
      const variables = added.map(([value, name]) => ({ name, value, secret: true }))
      if (variables.length > 0) addToDocument(documentId, variables)
    },
  }
}
