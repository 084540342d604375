import { type ReactNode, useId } from 'react'
import { classNames } from '../../../ui-kit/class-names'
import { Switch } from '../../../ui-kit/switch'
import type { AppSettings } from '../app-settings'
import './settings-controls.css'

/** What a section of a settings form gets: a draft that somebody else owns and saves. */
export interface SettingsSectionProps {
  settings: AppSettings
  update: (patch: Partial<AppSettings>) => void
  updateNested: <Key extends 'proxy' | 'tls'>(key: Key, patch: Partial<AppSettings[Key]>) => void
}

export function SettingsSectionLabel({ children }: { children: ReactNode }) {
  return <h3 className="kr-settings-label">{children}</h3>
}

export function SettingsCard({ className, children }: { className?: string; children: ReactNode }) {
  return <section className={classNames('kr-settings-card', className)}>{children}</section>
}

export interface SettingsRowProps {
  label: ReactNode
  description?: ReactNode
  children: ReactNode
}

export function SettingsRow({ label, description, children }: SettingsRowProps) {
  return (
    <div className="kr-settings-row">
      <div>
        <p className="kr-settings-row-title">{label}</p>
        {description && <p className="kr-settings-description">{description}</p>}
      </div>
      <div className="kr-settings-control">{children}</div>
    </div>
  )
}

export interface SettingsToggleProps {
  checked: boolean
  onChange: (checked: boolean) => void
  /** The accessible name. */
  label: string
  disabled?: boolean
}

export const SettingsToggle = (props: SettingsToggleProps) => <Switch {...props} />

/** An input with its complaint, which assistive technology reads along with it. */
export function useHint(text: string | false) {
  const id = useId()
  return {
    field: text ? { 'aria-invalid': true, 'aria-describedby': id } : {},
    hint: text && (
      <p id={id} role="alert" className="kr-settings-hint">
        {text}
      </p>
    ),
  }
}
