/*
 * Shows, inside a collapsible block, what differs between two OpenAPI documents. The outer
 * component tracks only whether the block is open; the inner one derives the changed entries, lets
 * the user pick one by its key and hands both sides of it to the JSON diff.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument } from '../../openapi/document'
import { NativeSelect } from '../../ui-kit/native-select'
import { changedEntries } from '../model/changed-entries'
import { JsonDiff } from './json-diff'

/** What has been completed since the scan, piece by piece. */
export function ScanComparison({ before, after }: { before: OpenApiDocument; after: OpenApiDocument }) {
  const { t } = useTranslation()
  // Mirrors the native open state so that entries are compared only while someone looks; closing
  // unmounts them, which also drops the chosen entry.
  const [isOpen, setIsOpen] = useState(false)
  return (
    <details className="kr-scan-details" onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}>
      <summary>
        {t('codeScan.beforeCompletion')} / {t('codeScan.afterCompletion')}
      </summary>
      {isOpen && <Entries before={before} after={after} />}
    </details>
  )
}

function Entries({ before, after }: { before: OpenApiDocument; after: OpenApiDocument }) {
  const { t } = useTranslation()
  const entries = useMemo(() => changedEntries(before, after), [before, after])
  const [chosen, setChosen] = useState('')
  // Looked up on each render: a key that new documents no longer contain falls back to the first
  // entry. Only an empty list leaves this undefined.
  const entry = entries.find(({ key }) => key === chosen) ?? entries[0]
  if (!entry) return <p>{t('codeScan.aiNothingFilled')}</p>
  return (
    <div>
      <NativeSelect
        size="xs"
        aria-label={t('codeScan.proposedChanges')}
        value={entry.key}
        onChange={({ target }) => setChosen(target.value)}
      >
        {entries.map(({ key }) => (
          <option key={key}>{key}</option>
        ))}
      </NativeSelect>
      <JsonDiff before={entry.before} after={entry.after} afterLabel={t('codeScan.afterCompletion')} />
    </div>
  )
}
