import { Popover } from '@ark-ui/react/popover'
import type { ReactNode } from 'react'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { useDesignerLabels } from '../labels/designer-labels'
import './designer.css'

export interface SettingsPanelProps {
  title: string
  children: ReactNode
  closeLabel?: string
}

/** What stands in a popover of the control kit with the class `settingsPopover`. */
export function SettingsPanel({ title, children, closeLabel }: SettingsPanelProps) {
  const labels = useDesignerLabels()
  return (
    <section className="kr-schema-panel" aria-label={title}>
      <h3 title={title}>{title}</h3>
      <div>{children}</div>
      {/* Last, so that the focus begins on the first field. */}
      <Popover.CloseTrigger asChild>
        <IconButton icon={<X />} label={closeLabel ?? labels.closeSettings} />
      </Popover.CloseTrigger>
    </section>
  )
}

/** Gives a popover of the kit the measures of a `SettingsPanel`. */
export const settingsPopover = 'kr-schema-popover'
