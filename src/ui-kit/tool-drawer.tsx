import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './button'
import { ArrowLeft } from './icons'
import { useKeepAliveVisible } from './keep-alive'
import { useReturnFocus } from './use-return-focus'
import './tool-drawer.css'

export interface ToolDrawerProps {
  open: boolean
  onClose: () => void
  title?: ReactNode
  headerActions?: ReactNode
  children?: ReactNode
  hideHeader?: boolean
  closeLabel?: string
  showBackLabel?: boolean
  /** The body fills the panel edge to edge. */
  fill?: boolean
  /** Mounts the body at once and doesn't slide in. */
  immediate?: boolean
}

/** A panel that slides over its positioned container, such as the work area. */
export function ToolDrawer({ open, ...props }: ToolDrawerProps) {
  return open ? <Drawer {...props} /> : null
}

/** A heavy body mounts after the panel has come to rest, or the slide would stutter. */
const restDelay = 260

function Drawer({
  onClose,
  title,
  headerActions,
  children,
  hideHeader = false,
  closeLabel,
  showBackLabel = true,
  fill = false,
  immediate = false,
}: Omit<ToolDrawerProps, 'open'>) {
  const { t } = useTranslation()
  const drawer = useRef<HTMLDivElement>(null)
  const [atRest, setAtRest] = useState(false)
  const backLabel = closeLabel ?? t('common.back')

  useReturnFocus()
  // Each time, or what had the focus would take it along out of sight.
  const isShown = useKeepAliveVisible()
  useEffect(() => {
    if (isShown && !drawer.current?.contains(document.activeElement))
      drawer.current?.focus({ preventScroll: true })
  }, [isShown])
  useEffect(() => {
    if (immediate) return
    const timer = setTimeout(() => setAtRest(true), restDelay)
    return () => clearTimeout(timer)
  }, [immediate])

  return (
    <div
      ref={drawer}
      role="dialog"
      aria-modal="false"
      aria-label={typeof title === 'string' ? title : t('baseUi.toolPanel')}
      tabIndex={-1}
      className="kr-tool-drawer"
      data-immediate={immediate || undefined}
      data-fill={fill || undefined}
    >
      {!hideHeader && (
        <header>
          <Button
            variant="ghost"
            leadingIcon={<ArrowLeft className="kr-directional" />}
            aria-label={backLabel}
            title={backLabel}
            onClick={onClose}
          >
            {showBackLabel && backLabel}
          </Button>
          <div className="kr-tool-drawer-title">{title}</div>
          {headerActions}
        </header>
      )}
      <div className="kr-tool-drawer-body">{(immediate || atRest) && children}</div>
    </div>
  )
}
