import type { PreviewFormat } from './detect-format'
import type { HtmlPermissions } from './html-document'
import { type PreviewResult, parsePreviewContent } from './parse-preview'
import { type Folds, type PreviewQuestion, PreviewTree, type PreviewView } from './preview-tree'

export interface PreviewSource extends HtmlPermissions {
  text: string
  /** Else it is told from the text. */
  format?: PreviewFormat | undefined
}

export interface PreviewJob {
  /** Given once; what is asked later is about the same text. */
  source?: PreviewSource | undefined
  /** How an earlier tree was left. */
  folds?: Folds | undefined
  question: PreviewQuestion
}

export interface PreviewAnswer extends Pick<PreviewResult, 'ok' | 'format' | 'html'> {
  /** Where there is a tree. */
  view?: PreviewView | undefined
}

export type PreviewReader = (job: PreviewJob) => PreviewAnswer

/** Reads a text and keeps what stands in it, for the page or for a worker. */
export function previewReader(): PreviewReader {
  let head: Omit<PreviewAnswer, 'view'> | undefined
  let tree: PreviewTree | undefined
  return ({ source, folds, question }) => {
    if (source) {
      const { nodes, error: _, ...rest } = parsePreviewContent(source.text, source.format, source)
      head = rest
      tree = nodes.length > 0 ? new PreviewTree(nodes, folds) : undefined
    }
    if (!head) throw new Error('Nothing has been read yet.')
    return { ...head, view: tree?.look(question) }
  }
}
