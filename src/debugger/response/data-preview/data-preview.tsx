import { type ReactNode, type Ref, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../../editor'
import type { PreviewFormat } from '../../../request/model/preview/detect-format'
import type { PreviewOptions, PreviewResult } from '../../../request/model/preview/parse-preview'
import { PreviewFormatLabels, previewText } from '../../../request/model/preview/preview-text'
import { classNames } from '../../../ui-kit/class-names'
import { EditorPlaceholder } from '../../../ui-kit/placeholders'
import type { ReadingPlace } from '../reading-place'
import { useBodyJob } from '../use-body-job'
import './data-preview.css'
import { PreviewHead } from './preview-head'
import { PreviewTree, type PreviewTreeHandle } from './preview-tree'

export interface DataPreviewProps extends PreviewOptions {
  ref?: Ref<PreviewTreeHandle>
  content: unknown
  /** Else it is told from the content. */
  format?: PreviewFormat
  title?: ReactNode
  /** A number means pixels. */
  height?: number | string
  defaultExpandDepth?: number
  rowHeight?: number
  /** How many rows stand ready on both sides of the visible ones. */
  overscan?: number
  className?: string
  /** Where its reader was. */
  place?: ReadingPlace
}

/** Data as a tree that can be searched, HTML as the page that it is, anything else as text. */
export function DataPreview({
  ref,
  content,
  format,
  title,
  height = 420,
  defaultExpandDepth = 1,
  rowHeight,
  overscan,
  className,
  place,
  maxDepth,
  maxNodes,
  maxScalarLength,
  maxSourceLength,
  allowScripts = false,
  allowExternalResources = false,
}: DataPreviewProps) {
  const text = useMemo(() => previewText(content), [content])
  const job = useMemo(() => {
    const limits = { maxDepth, maxNodes, maxScalarLength, maxSourceLength }
    return {
      kind: 'preview' as const,
      text,
      format,
      options: { ...limits, allowScripts, allowExternalResources },
    }
  }, [
    text,
    format,
    maxDepth,
    maxNodes,
    maxScalarLength,
    maxSourceLength,
    allowScripts,
    allowExternalResources,
  ])
  const result = useBodyJob(job) as PreviewResult | null | undefined
  const version = useVersion(result)

  const head = { format: PreviewFormatLabels[result?.format ?? format ?? 'unknown'], title }
  return (
    <section className={classNames('kr-data-preview', className)} style={{ height }}>
      {result === undefined ? (
        <EditorPlaceholder />
      ) : result?.ok && result.html === undefined ? (
        <PreviewTree
          key={version}
          {...{ ref, result, head, defaultExpandDepth, rowHeight, overscan, place }}
        />
      ) : (
        <>
          <PreviewHead {...head} />
          {result?.html === undefined ? (
            <LazyCodeEditor readOnly lineNumbers={false} value={text} />
          ) : (
            <HtmlFrame html={result.html} allowScripts={allowScripts} />
          )}
        </>
      )}
    </section>
  )
}

/** Another number for each other value: what is shown of a new result begins anew. */
function useVersion(value: unknown): number {
  const [known, setKnown] = useState({ value, version: 0 })
  if (known.value !== value) setKnown({ value, version: known.version + 1 })
  return known.version
}

function HtmlFrame({ html, allowScripts }: { html: string; allowScripts: boolean }) {
  const { t } = useTranslation()
  return (
    <>
      <p className="kr-data-preview-notice">
        {t(allowScripts ? 'dataPreview.sandboxScriptsEnabled' : 'dataPreview.sandboxBlocked')}
      </p>
      <iframe
        title={t('dataPreview.htmlPreview')}
        srcDoc={html}
        sandbox={allowScripts ? 'allow-scripts' : ''}
        referrerPolicy="no-referrer"
        loading="lazy"
      />
    </>
  )
}
