/*
 * Puts a list and an editor into a splitter, side by side or one above the other, depending on the
 * width that useCompactWidth measures through the ref on the outer element. The caller's list is a
 * function, because what it draws has to fit the same choice.
 */
import type { ReactNode } from 'react'
import { type PanelLimits, Splitter, SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { useCompactWidth } from '../../ui-kit/use-compact-width'
import type { PanelSizes } from '../../ui-kit/use-persisted-split'
import './list-and-editor.css'

export interface ListAndEditorProps {
  split: { storageKey: string; defaultSizes: PanelSizes }
  /**
   * The id is left out because the panel is named here. These limits count only in the wide
   * layout.
   */
  limits: Omit<PanelLimits, 'id'>
  /** Beside the editor, or in one line above it where there is little room. */
  list: (compact: boolean) => ReactNode
  children: ReactNode
}

/**
 * Equal limits fix the height of the list in the compact layout, so dragging the handle can't
 * change it.
 */
const line = { minSize: '37px', maxSize: '37px' }

export function ListAndEditor({ split, limits, list, children }: ListAndEditorProps) {
  const { ref, compact } = useCompactWidth()
  return (
    <div ref={ref} className="kr-list-and-editor" data-compact={compact || undefined}>
      <Splitter
        {...split}
        orientation={compact ? 'vertical' : 'horizontal'}
        panels={[
          { id: 'list', ...(compact ? line : limits) },
          { id: 'editor', minSize: 30 },
        ]}
      >
        <SplitterPanel id="list" className="kr-list-and-editor-list">
          {list(compact)}
        </SplitterPanel>
        <SplitterHandle id="list:editor" />
        <SplitterPanel id="editor" className="kr-list-and-editor-editor">
          {children}
        </SplitterPanel>
      </Splitter>
    </div>
  )
}
