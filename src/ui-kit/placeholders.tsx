/*
 * Draws skeletons in the rough shape of a view that is still loading. The placeholders for whole
 * views put their bars into `Placeholder`, which makes them one status region with one label: the
 * caller's or a translated default. `CodeSkeleton` has no label and is hidden from assistive
 * technology, so on its own it announces nothing. Sizes are fixed rather than random, so a new
 * render draws the same outline again.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Skeleton, SkeletonText } from './skeleton'
import './placeholders.css'

/** Outlines of what will appear while its code or data loads. Each is announced by its `label`. */
export interface PlaceholderProps {
  /**
   * A translated default steps in only for a label left out; an empty string is kept, since `??`
   * replaces nothing but null and undefined.
   */
  label?: string
}

/**
 * The shell that the placeholders for whole views share. Here `label` is required, so each of them
 * has to settle its default before it gets this far.
 */
function Placeholder({
  className,
  label,
  children,
}: {
  className: string
  label: string
  children: ReactNode
}) {
  return (
    <div role="status" aria-label={label} className={`kr-placeholder ${className}`}>
      {children}
    </div>
  )
}

/**
 * Percentages of the column, uneven as lines of code are. `CodeSkeleton` starts over when they run
 * out: index 16 gives 16 % 16 = 0 and so 62% again.
 */
const lineWidths = [62, 80, 54, 88, 72, 45, 77, 90, 60, 83, 50, 70, 85, 58, 74, 66]

/**
 * Two columns with one bar per line in each, a narrow one and one for the text. In the narrow one
 * the indexes 0, 3, 6 and so on are 16 wide, the others 22.
 */
export function CodeSkeleton({ lines = 16 }: { lines?: number }) {
  // The indexes serve as keys and also pick the widths. Rows are never reordered, so they hold as
  // keys; with 0 lines both columns stay empty.
  const places = Array.from({ length: lines }, (_, line) => line)
  return (
    <div className="kr-code-skeleton" aria-hidden="true">
      <div>
        {places.map((line) => (
          <Skeleton key={line} width={line % 3 === 0 ? 16 : 22} height={10} radius={2} />
        ))}
      </div>
      <div>
        {places.map((line) => (
          <Skeleton key={line} width={`${lineWidths[line % lineWidths.length]}%`} height={12} radius={2} />
        ))}
      </div>
    </div>
  )
}

/**
 * By default two lines more than there are widths, so the last two bars repeat the first two, 62%
 * and 80%.
 */
export function EditorPlaceholder({ lines = 18, label }: PlaceholderProps & { lines?: number }) {
  const { t } = useTranslation()
  return (
    <Placeholder className="kr-editor-placeholder" label={label ?? t('placeholders.loadingEditor')}>
      <CodeSkeleton lines={lines} />
    </Placeholder>
  )
}

interface DiffPlaceholderProps extends PlaceholderProps {
  lines?: number
  /**
   * Puts a strip 32 high above both sides, so that they start lower from the beginning.
   */
  banner?: boolean
}

/**
 * Both sides get the same `lines`, and each `CodeSkeleton` begins at the first width, so left and
 * right look alike.
 */
export function DiffPlaceholder({ lines = 16, banner = false, label }: DiffPlaceholderProps) {
  const { t } = useTranslation()
  return (
    <Placeholder className="kr-diff-placeholder" label={label ?? t('placeholders.loadingDiff')}>
      {banner && <Skeleton width="100%" height={32} />}
      <div>
        <CodeSkeleton lines={lines} />
        <CodeSkeleton lines={lines} />
      </div>
    </Placeholder>
  )
}

/**
 * A heading with three pills, two lines of text and five rows. In the rows the upper bar
 * alternates: 46% for 0, 2 and 4, 58% for 1 and 3. The pills use their widths as keys, so these
 * must differ from one another.
 */
export function DocumentPlaceholder({ label }: PlaceholderProps) {
  const { t } = useTranslation()
  return (
    <Placeholder className="kr-document-placeholder" label={label ?? t('placeholders.loadingDocument')}>
      <header>
        <Skeleton width="38%" height={20} radius={6} />
        {[68, 54, 58].map((width) => (
          <Skeleton key={width} width={width} height={20} radius={10} />
        ))}
      </header>
      <SkeletonText lines={2} />
      {[0, 1, 2, 3, 4].map((row) => (
        <div key={row} className="kr-placeholder-row">
          <Skeleton width={44} height={20} radius={3} />
          <div className="kr-placeholder-column">
            <Skeleton width={row % 2 === 0 ? '46%' : '58%'} height={12} />
            <Skeleton width="34%" height={10} />
          </div>
        </div>
      ))}
    </Placeholder>
  )
}

/**
 * A bar of tools with a divider 1 wide, then two sections. The three rows of the first section
 * have their widths as keys, so two equal ones would clash.
 */
export function ToolPlaceholder({ label }: PlaceholderProps) {
  const { t } = useTranslation()
  return (
    <Placeholder className="kr-tool-placeholder" label={label ?? t('placeholders.loadingTool')}>
      <div className="kr-placeholder-row">
        <Skeleton width={96} height={24} radius={6} />
        <Skeleton width={1} height={20} />
        <Skeleton width={72} height={24} radius={6} />
      </div>
      <section>
        <Skeleton width="32%" height={14} />
        <SkeletonText />
        {['72%', '60%', '48%'].map((width) => (
          <div key={width} className="kr-placeholder-row">
            <Skeleton width={20} height={20} radius={6} />
            <Skeleton width={width} height={12} />
          </div>
        ))}
      </section>
      <section>
        <Skeleton width="40%" height={14} />
        <Skeleton width="100%" height={32} radius={6} />
      </section>
    </Placeholder>
  )
}

/**
 * The top row has a dot and a short title before the spacer and two small squares after it; five
 * lines of text follow.
 */
export function TerminalPlaceholder({ label }: PlaceholderProps) {
  const { t } = useTranslation()
  return (
    <Placeholder className="kr-terminal-placeholder" label={label ?? t('placeholders.loadingTerminal')}>
      <div className="kr-placeholder-row">
        <Skeleton circle width={13} height={13} />
        <Skeleton width={72} height={11} radius={3} />
        <span className="kr-placeholder-spacer" />
        <Skeleton width={13} height={13} radius={3} />
        <Skeleton width={13} height={13} radius={3} />
      </div>
      <SkeletonText lines={5} />
    </Placeholder>
  )
}

/**
 * The navigation goes through three widths twice, so its rows need the index as key, while the
 * three lines in the last column can use their own distinct widths. `header` and `footer` hold no
 * bars but remain as elements for the stylesheet to place.
 */
export function WorkspacePlaceholder({ label }: PlaceholderProps) {
  const { t } = useTranslation()
  return (
    <Placeholder className="kr-workspace-placeholder" label={label ?? t('placeholders.loadingWorkspace')}>
      <nav>
        <div className="kr-placeholder-row">
          <Skeleton width={22} height={22} radius={6} />
          <Skeleton width="62%" height={13} />
        </div>
        {[74, 62, 50, 74, 62, 50].map((width, item) => (
          <div key={item} className="kr-placeholder-row">
            <Skeleton width={18} height={18} radius={4} />
            <Skeleton width={`${width}%`} height={12} />
          </div>
        ))}
      </nav>
      <header />
      <div className="kr-placeholder-column">
        <Skeleton width="48%" height={16} />
        <Skeleton width="86%" height={40} radius={8} />
        <Skeleton width="70%" height={40} radius={8} />
        <span className="kr-placeholder-spacer" />
        <Skeleton width="100%" height={56} radius={8} />
      </div>
      <div className="kr-placeholder-column">
        <Skeleton width="40%" height={18} />
        {[92, 78, 88].map((width) => (
          <Skeleton key={width} width={`${width}%`} height={12} />
        ))}
      </div>
      <footer />
    </Placeholder>
  )
}
