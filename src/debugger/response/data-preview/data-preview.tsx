/*
 * Turns any content into text, asks usePreview what it is, and shows the answer in one of three
 * ways: a tree, an HTML frame or a read-only editor. Until an answer is there, a placeholder
 * stands in its place. The reading place is shared and mutable: the first question takes its
 * scroll position from it, and the tree writes to it as its reader scrolls.
 */
import { type ReactNode, type Ref, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../../editor'
import type { PreviewFormat } from '../../../request/model/preview/detect-format'
import type { HtmlPermissions } from '../../../request/model/preview/html-document'
import { PreviewFormatLabels, previewText } from '../../../request/model/preview/preview-text'
import { previewRowHeight } from '../../../request/model/response-texts'
import { classNames } from '../../../ui-kit/class-names'
import { EditorPlaceholder } from '../../../ui-kit/placeholders'
import { useVersion } from '../../../ui-kit/use-version'
import type { ReadingPlace } from '../reading-place'
import './data-preview.css'
import { PreviewHead } from './preview-head'
import { PreviewTree, type PreviewTreeHandle } from './preview-tree'
import { usePreview } from './use-preview'

export interface DataPreviewProps extends HtmlPermissions {
  ref?: Ref<PreviewTreeHandle>
  content: unknown
  /** Else it is told from the content. */
  format?: PreviewFormat
  title?: ReactNode
  /** A number means pixels. */
  height?: number | string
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
  rowHeight,
  overscan,
  className,
  place: given,
  allowScripts = false,
  allowExternalResources = false,
}: DataPreviewProps) {
  // Kept in state so that it is one object for the whole life of the component. It is written to
  // directly, which causes no render.
  const [own] = useState<ReadingPlace>({})
  const place = given ?? own
  const text = useMemo(() => previewText(content), [content])
  // This object stands for what is previewed: it stays the same until the text, the format or a
  // permission changes. Built anew on each render, it would look like other content each time.
  const source = useMemo(
    () => ({ text, format, allowScripts, allowExternalResources }),
    [text, format, allowScripts, allowExternalResources],
  )
  // The first question asks for rows where the reader left off: a scroll of 300 pixels with rows
  // of 24 gives 12.5, so row 12.
  const from = Math.floor((place.treeTop ?? 0) / previewRowHeight(rowHeight))
  const { answer, ask } = usePreview(source, place, { from, to: from, query: '' })
  // Used as the key of the tree: a new version mounts a new tree, so query, cursor and active row
  // do not pass over to other content.
  const version = useVersion(source)

  // The format in the answer goes before the one that was asked for; with neither, the label is
  // that of unknown.
  const head = { format: PreviewFormatLabels[answer?.format ?? format ?? 'unknown'], title }
  return (
    <section className={classNames('kr-data-preview', className)} style={{ height }}>
      {answer === undefined ? (
        <EditorPlaceholder />
      ) : answer?.view ? (
        <PreviewTree key={version} {...{ ref, view: answer.view, ask, head, rowHeight, overscan, place }} />
      ) : (
        <>
          <PreviewHead {...head} />
          {answer?.html === undefined ? (
            <LazyCodeEditor readOnly lineNumbers={false} value={text} />
          ) : (
            <HtmlFrame html={answer.html} allowScripts={allowScripts} />
          )}
        </>
      )}
    </section>
  )
}

/**
 * With allow-scripts alone the page runs its scripts but keeps an opaque origin, so they cannot
 * reach into the document around the frame.
 */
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
