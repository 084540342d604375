/*
 * Shows one API document as a reference with a tree, and keeps the tree, the content and the
 * caller agreed on one selected operation. `useReferenceDocument` turns the input into a reference
 * and its navigation, from which the selection and server are derived on each render. Picks in the
 * tree, followed links and `selectOperation` go through `select`, which also scrolls the content.
 * Scrolling comes back through `onReach` and sets only the id, so it can't start another scroll.
 * The viewer's own width decides whether the tree stands beside the content or in a drawer.
 */
import {
  type CSSProperties,
  type Ref,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react'
import { classNames } from '../ui-kit/class-names'
import { FragmentLinks } from '../ui-kit/markdown/fragment-links'
import { asFragment } from '../ui-kit/markdown/fragments'
import type { TreeViewHandle } from '../ui-kit/tree/tree-view'
import { useSteadyCallbacks } from '../ui-kit/use-steady-callbacks'
import { CodePreferencesProvider } from './code/code-preferences'
import { Content, type ContentHandle, columnsWidth } from './content'
import { ViewerDrawer } from './drawer'
import { type HeaderConfig, ViewerHeader } from './header'
import { useText } from './localization'
import { linkedGroup } from './model/navigation-groups'
import { findReferenceOperation, linkedOperation, type ReferenceOperation } from './model/operations'
import { serverUrls } from './model/server-url'
import type { OperationActions } from './operation/operation-section'
import { ResizableSidebar } from './resizable-sidebar'
import { Sidebar } from './sidebar'
import '../ui-kit/theme/tokens.css'
import './reference.css'
import { useElementWidth } from './use-element-width'
import { useReferenceDocument } from './use-reference-document'
import { useTheme, type ViewerTheme } from './use-theme'
import { ViewedDocument } from './viewed-document'
import { ViewerState } from './viewer-state'

export interface SpecleafProps extends OperationActions {
  ref?: Ref<SpecleafHandle>
  /** The document, or its JSON or YAML text. */
  input: unknown
  /** False: the input is an OpenAPI 3.2 document already, and shown unchecked. */
  autoUpgrade?: boolean
  /**
   * Applies until another operation is picked or reached, and again when that one is gone from the
   * document.
   */
  defaultOperationId?: string
  /** The reader picked an operation in the tree. */
  onOperationChange?: (operation: ReferenceOperation) => void
  /** The selected operation changed, by scrolling too. */
  onActiveOperationChange?: (operation: ReferenceOperation) => void
  className?: string
  style?: CSSProperties
  theme?: ViewerTheme
  /** Wins over the reader's choice. */
  controlledTheme?: ViewerTheme
  header?: HeaderConfig
  showTree?: boolean
  showCodeExamples?: boolean
  treeWidth?: number
}

export interface SpecleafHandle {
  getRootElement(): HTMLElement | null
  /** In the order of the tree. */
  getOperations(): ReferenceOperation[]
  /**
   * Undefined only while there are no operations, as the first one is the last resort.
   */
  getSelectedOperation(): ReferenceOperation | undefined
  /** A newer state of the document is on its way. */
  isLoading(): boolean
  /**
   * False for an unknown id, and the selection then stays as it was.
   */
  selectOperation(id: string): boolean
  /** Without an id: to the selected operation. */
  scrollToOperation(id?: string): void
  /** The reader has the introduction before them, and more to scroll to. */
  isAtTop(): boolean
  focusSearch(): void
}

/**
 * Both limits are inclusive: 1040 pixels puts the tree in a drawer and 1041 puts it beside the
 * content; at 720 the mobile class joins the tablet one.
 */
const tabletWidth = 1040
const mobileWidth = 720

/** The interactive reference of one API. */
export const Specleaf = (props: SpecleafProps) => (
  <CodePreferencesProvider>
    <Viewer {...props} />
  </CodePreferencesProvider>
)

function Viewer(props: SpecleafProps) {
  const text = useText()
  const { showTree = true, showCodeExamples = true, defaultOperationId } = props
  const { reference, navigation, isLoading } = useReferenceDocument(props.input, props.autoUpgrade ?? true)
  const { tree, operations, operationOf, guides, headingPlace } = navigation
  const { theme, setTheme } = useTheme(props.theme ?? 'light', props.controlledTheme)
  const root = useRef<HTMLDivElement>(null)
  // Zero on the first render, which therefore takes the narrow layout; the width is measured
  // before the browser paints.
  const width = useElementWidth(root)
  const isTablet = width <= tabletWidth

  // The id is kept rather than the operation, so that a newly loaded document supplies its own
  // object for it. An id that is missing isn't cleared: if `b` vanishes during an edit, the
  // default or first operation stands in, and `b` is selected again once it returns.
  const [selectedId, setSelectedId] = useState(defaultOperationId)
  const selected =
    findReferenceOperation(operations, selectedId) ??
    findReferenceOperation(operations, defaultOperationId) ??
    operations[0]
  const content = useRef<ContentHandle>(null)
  const treeView = useRef<TreeViewHandle>(null)
  // An effect event sees the latest callback without being a dependency, so a new function from
  // the caller doesn't report the same operation again.
  const reportActive = useEffectEvent((operation: ReferenceOperation) =>
    props.onActiveOperationChange?.(operation),
  )
  useEffect(() => {
    if (selected) reportActive(selected)
  }, [selected])

  const urls = useMemo(() => (reference?.document ? serverUrls(reference.document) : []), [reference])
  const [chosenUrl, setChosenUrl] = useState('')
  // A choice that the document no longer offers is passed over, not forgotten: with `/b` chosen
  // and only `/a` listed, `/a` applies until `/b` is back. Without servers it is empty.
  const serverUrl = urls.includes(chosenUrl) ? chosenUrl : (urls[0] ?? '')

  const [isNavigationOpen, setIsNavigationOpen] = useState(false)
  // All who call this also trigger `onOperationChange`; an operation reached by scrolling does
  // not.
  const select = (operation: ReferenceOperation) => {
    setSelectedId(operation.id)
    setIsNavigationOpen(false)
    props.onOperationChange?.(operation)
    // The operation is passed along because `selected` still holds the previous one until the next
    // render.
    content.current?.scrollTo(operation)
  }
  // `select` is new on each render and would renew `findFragment` every time if it were a
  // dependency.
  const { follow } = useSteadyCallbacks({ follow: select })
  // Answers a function that makes the jump, or undefined where nothing matches. Guides come first,
  // then operations, then headings.
  const findFragment = useCallback(
    (fragment: string) => {
      const guide = linkedGroup(guides, fragment)
      if (guide) return () => content.current?.scrollToText(asFragment(guide.label))
      const place = headingPlace(fragment)
      // A heading that belongs to an operation leads to that operation, so the selection follows
      // the link too.
      const operation = linkedOperation(operations, fragment) ?? place?.operation
      if (operation) return () => follow(operation)
      return place && (() => content.current?.scrollToText(fragment))
    },
    [operations, guides, headingPlace, follow],
  )
  // The tree marks what is selected, however it came to be; in a drawer the tree comes later.
  useEffect(() => {
    // If several nodes lead to the same operation, the one the reader picked stays marked instead
    // of giving way to the first match.
    const marked = treeView.current?.getSelectedNode()
    if (!selected || (marked && operationOf(marked) === selected)) return
    treeView.current?.locateNode(
      (node) => node.metadata?.kind === 'operation' && operationOf(node) === selected,
    )
  }, [selected, operationOf, isTablet, isNavigationOpen])

  // Without a dependency list the handle is renewed after each render, so its methods see the
  // current operations, selection and loading state.
  useImperativeHandle(props.ref, () => ({
    getRootElement: () => root.current,
    getOperations: () => operations,
    getSelectedOperation: () => selected,
    isLoading: () => isLoading,
    selectOperation(id) {
      const operation = findReferenceOperation(operations, id)
      if (operation) select(operation)
      return operation !== undefined
    },
    scrollToOperation(id) {
      // An id that isn't found does nothing, while a missing id scrolls to the selection. Neither
      // case calls `onOperationChange`.
      const operation = id === undefined ? selected : findReferenceOperation(operations, id)
      if (operation || id === undefined) content.current?.scrollTo(operation)
    },
    isAtTop: () => content.current?.isAtTop() ?? false,
    focusSearch: () => root.current?.querySelector<HTMLInputElement>('.kre-oas-sidebar input')?.focus(),
  }))

  const main = (
    <FragmentLinks value={findFragment}>
      <Content
        ref={content}
        operations={operations}
        guides={guides}
        selected={selected}
        serverUrl={serverUrl}
        showCodeExamples={showCodeExamples}
        onReach={setSelectedId}
        onOpenNav={isTablet && showTree ? () => setIsNavigationOpen(true) : undefined}
        onEditOperation={props.onEditOperation}
        onOpenSource={props.onOpenSource}
        onTestOperation={props.onTestOperation}
        onChangeOperation={props.onChangeOperation}
        editOperationLabel={props.editOperationLabel}
        renderOperationStatus={props.renderOperationStatus}
      />
    </FragmentLinks>
  )
  // Without the tree the server choice goes as well, since it is part of the sidebar; the first
  // server then applies.
  const sidebar = showTree && (
    <Sidebar
      treeRef={treeView}
      tree={tree}
      operationOf={operationOf}
      serverUrls={urls}
      serverUrl={serverUrl}
      onServerChange={setChosenUrl}
      onSelect={select}
      onSelectText={(fragment) => {
        // A text chapter leaves the selected id alone; only the drawer closes before the scroll.
        setIsNavigationOpen(false)
        content.current?.scrollToText(fragment)
      }}
    />
  )

  return (
    <div
      ref={root}
      className={classNames(
        'kre-oas-root',
        showTree ? undefined : 'kre-oas-root-no-tree',
        isTablet ? 'kre-oas-root-tablet' : undefined,
        width <= mobileWidth ? 'kre-oas-root-mobile' : undefined,
        props.className,
      )}
      style={props.style}
      data-theme={theme}
      aria-busy={isLoading}
    >
      {!reference?.document || operations.length === 0 ? (
        <ViewerState reference={reference} isLoading={isLoading} />
      ) : (
        <ViewedDocument value={reference.document}>
          <ViewerHeader config={props.header ?? {}} theme={theme} onThemeChange={setTheme} />
          {isTablet || !sidebar ? (
            main
          ) : (
            <ResizableSidebar
              sidebar={sidebar}
              main={main}
              mainWidth={showCodeExamples ? columnsWidth : 0}
              rootWidth={width}
              asked={props.treeWidth}
            />
          )}
          {isTablet && sidebar && (
            <ViewerDrawer
              open={isNavigationOpen}
              onClose={() => setIsNavigationOpen(false)}
              label={text('Navigation')}
              side="left"
            >
              {sidebar}
            </ViewerDrawer>
          )}
        </ViewedDocument>
      )}
    </div>
  )
}
