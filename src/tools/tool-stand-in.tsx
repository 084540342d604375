import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { EmptyState } from '../ui-kit/empty-state'
import './tool-stand-in.css'

export interface ToolStandInProps {
  /** Key of its texts in "workspace.standIn". */
  name: 'liveTable'
  icon: ReactNode
  children?: ReactNode
}

/** Holds the place of a tool that is still to come, and says what it will do. */
export function ToolStandIn({ name, icon, children }: ToolStandInProps) {
  const { t } = useTranslation()
  return (
    <EmptyState
      className="kr-tool-stand-in"
      icon={icon}
      title={t(`workspace.standIn.${name}.title`)}
      description={t(`workspace.standIn.${name}.line`)}
      action={children}
    />
  )
}
