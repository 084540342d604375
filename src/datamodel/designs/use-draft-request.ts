/*
 * Sends a request for a draft to the model and passes the result to onDraft, marked as sound or
 * not. ask stores an AbortController for each request, and its signal decides afterwards whether
 * the outcome may still touch the state. A newer request, cancel and unmounting each abort the
 * stored one. Failures end up as text in error, and some still yield a draft to work on.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { modelConnected } from '../../ai/ai-backend'
import { createAiChatClient } from '../../ai/create-chat-client'
import { RepairFailedError } from '../../ai/model/chat-client'
import { resolveReplyLanguage } from '../../ai/reply-languages'
import { captureCatalogSnapshot } from '../connections/catalog-snapshot'
import { useConnectedProfile } from '../connections/use-connected-profile'
import type { LiveTable } from '../core/live/live-table'
import { type DesignRequest, designDataModel } from './design-data-model'
import { designFailureText } from './design-failure-text'
import { type Draft, draftOf, readDraft } from './draft'

type DraftRequest = Pick<DesignRequest, 'spec' | 'instructions' | 'currentDesign'> & {
  dialect: string
  /** Also tells what the connected database has. */
  withCatalog: boolean
}

/** More of a catalogue would leave no room for the document. */
const longestCatalog = 120_000

/** What a design can be made from. */
const outline = ({ schema, name, columns }: LiveTable) => ({
  schema,
  name,
  columns: columns.map(({ name, dataType, nullable, isPrimaryKey }) => ({
    name,
    dataType,
    nullable,
    isPrimaryKey,
  })),
})

/** Asks for a draft; one request at a time, which ends with the screen. */
export function useDraftRequest(onDraft: (draft: Draft, isSound: boolean) => void) {
  const { t } = useTranslation()
  const profile = useConnectedProfile()
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const current = useRef<AbortController>(undefined)
  // Reads the ref at the time of unmounting, so it aborts the latest request and not the one of
  // the first render.
  useEffect(() => () => current.current?.abort(), [])

  const cancel = () => {
    current.current?.abort()
    setBusy(false)
  }

  async function readCatalog(dialect: string, signal: AbortSignal) {
    // Also fails when no database is connected, as there is no dialect to match then.
    if (profile?.dialect !== dialect) throw new Error(t('database.design.dialectMismatch'))
    const { tables, foreignKeys } = await captureCatalogSnapshot(profile.id, signal)
    const databaseSchema = {
      tables: tables.filter(({ isHidden }) => !isHidden).map(outline),
      foreignKeys,
    }
    // Measures the JSON text, foreign keys included but hidden tables not. Exactly 120,000
    // characters still pass.
    if (JSON.stringify(databaseSchema).length > longestCatalog) {
      throw new Error(t('database.design.catalogTooLarge'))
    }
    return { databaseSchema }
  }

  async function ask({ withCatalog, currentDesign, ...given }: DraftRequest) {
    const controller = new AbortController()
    const { signal } = controller
    // Aborts the former request before its controller is replaced; afterwards nothing here could
    // reach it.
    current.current?.abort()
    current.current = controller
    // The wait leaves time for cancel or another request, so the signal is checked before the
    // state changes.
    if (!(await modelConnected()) || signal.aborted) return
    setBusy(true)
    setError('')
    try {
      const { design } = await designDataModel(createAiChatClient(), {
        ...given,
        ...(currentDesign && { currentDesign }),
        ...(withCatalog && (await readCatalog(given.dialect, signal))),
        language: resolveReplyLanguage(),
        signal,
      })
      if (!signal.aborted) onDraft(draftOf(design), true)
    } catch (failure) {
      // An aborted request reports nothing, since its error would show up beside a newer request.
      if (signal.aborted) return
      setError(designFailureText(failure))
      // A design that only misses the contract can be mended by hand.
      const { design } = failure instanceof RepairFailedError ? readDraft(failure.raw) : {}
      if (design) onDraft(draftOf(design), false)
    } finally {
      // A request that was aborted leaves the flag alone, because a newer one may have set it.
      // cancel clears it by itself.
      if (!signal.aborted) setBusy(false)
    }
  }
  return { isBusy, error, setError, ask, cancel, profile }
}
