/*
 * Shows a patch before it is applied: lists of the properties that are added, kept or newly
 * required, and a diff of the two texts. It changes nothing itself and leaves both decisions to
 * the callbacks of GenerateComponent. An empty plan gets a notice in place of the diff and a
 * disabled apply button, so rejecting is the one way on.
 */
import { useTranslation } from 'react-i18next'
import { DiffCodeEditor } from '../../editor'
import { readNotation } from '../../openapi/text/notation'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Notice } from '../../ui-kit/notice'
import { Skeleton } from '../../ui-kit/skeleton'
import type { ComponentPatch } from './component-patch'

interface PatchPreviewProps {
  patch: ComponentPatch
  onReject: () => void
  onApply: () => void
}

/**
 * Shared by the skeleton and the editor, so the buttons below don't jump when the editor has
 * loaded.
 */
const height = 280
/**
 * Outside the component, so the editor gets the same object at each render and sees no change of
 * options.
 */
const diffOptions = {
  fontSize: 12,
  // The change, and not the beginning of the document.
  hideUnchangedRegions: { enabled: true, contextLineCount: 3 },
  lineNumbersMinChars: 3,
  renderSideBySideInlineBreakpoint: 600,
}

/**
 * Also defined outside the component, because React calls a ref again when its function is a new
 * one. Written inline, it would scroll the panel into view at every render. React passes null when
 * the panel goes away.
 */
const intoView = (panel: HTMLElement | null) => panel?.scrollIntoView({ block: 'nearest' })

/** What a new component, or a larger one, changes in the document. */
export function PatchPreview({ patch: { plan, before, after }, onReject, onApply }: PatchPreviewProps) {
  const { t } = useTranslation()
  const { name, exists, addedProperties, skippedProperties, addedRequired, empty } = plan
  // Can be 0 in a plan that isn't empty, for instance when only required names are added. The line
  // then shows the text without a colon and names.
  const count = addedProperties.length
  const added = t('database.live.addsProperties', { count })
  return (
    <div className="kr-live-patch" ref={intoView}>
      <h4>{t(exists ? 'database.live.mergeInto' : 'database.live.newComponent', { name })}</h4>
      <ul>
        <li>{count > 0 ? `${added}: ${addedProperties.join(', ')}` : added}</li>
        {skippedProperties.length > 0 && (
          <li>
            {t('database.live.keepsExisting')} {skippedProperties.join(', ')}
          </li>
        )}
        {addedRequired.length > 0 && (
          <li>
            {t('database.live.addsRequired')} {addedRequired.join(', ')}
          </li>
        )}
      </ul>
      {empty ? (
        <Notice>{t('database.live.emptyPreview', { name })}</Notice>
      ) : (
        <ChunkErrorBoundary scope="patch-preview" loading={<Skeleton width="100%" height={height} />}>
          <DiffCodeEditor
            original={before}
            modified={after}
            language={readNotation(before).json ? 'json' : 'yaml'}
            height={height}
            options={diffOptions}
          />
        </ChunkErrorBoundary>
      )}
      <div className="kr-live-actions">
        <Button size="xs" onClick={onReject}>
          {t('database.live.reject')}
        </Button>
        <Button size="xs" variant="primary" disabled={empty} onClick={onApply}>
          {t('database.live.applyToSpec')}
        </Button>
      </div>
      <p>{t('database.live.reviewHint')}</p>
    </div>
  )
}
