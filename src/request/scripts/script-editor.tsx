import { Tabs } from '@ark-ui/react/tabs'
import { useContext, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import type { SavedDebugRequest } from '../model/saved-debug-request'
import { SettingFocusContext } from '../setting-focus'
import './script-editor.css'
import { afterResponseSnippets, beforeRequestSnippets } from './script-snippets'

const phases = [
  { key: 'before', value: 'before-request', snippets: beforeRequestSnippets },
  { key: 'after', value: 'after-response', snippets: afterResponseSnippets },
] as const

export interface ScriptEditorProps {
  value: SavedDebugRequest['scripts']
  onChange: (scripts: SavedDebugRequest['scripts']) => void
  readOnly?: boolean
}

/** What runs before a request and after its response. */
export function ScriptEditor({ value, onChange, readOnly = false }: ScriptEditorProps) {
  const { t } = useTranslation()
  const { target } = useContext(SettingFocusContext)
  const [followed, setFollowed] = useState<typeof target>(null)
  const [phase, setPhase] = useState<string>(phases[0].value)
  if (target !== followed) {
    setFollowed(target)
    // Who comes from an answer wants to test it.
    if (target?.field === 'scripts') setPhase('after-response')
  }
  return (
    <Tabs.Root
      className="kr-script-editor"
      orientation="vertical"
      value={phase}
      onValueChange={(next) => setPhase(next.value)}
      aria-label={t('request.script.workspace')}
      lazyMount
    >
      <Tabs.List aria-label={t('request.script.sections')}>
        {phases.map((phase) => (
          <Tabs.Trigger
            key={phase.value}
            value={phase.value}
            aria-label={t(`request.script.${phase.key}Tab`)}
            data-filled={value[phase.key].trim() ? '' : undefined}
          >
            {t(`request.script.${phase.key}`)}
          </Tabs.Trigger>
        ))}
      </Tabs.List>
      {phases.map(({ key, value: phase, snippets }) => (
        <Tabs.Content key={phase} value={phase}>
          <LazyCodeEditor
            mode="javascript"
            scriptApi
            snippets={snippets}
            value={value[key]}
            readOnly={readOnly}
            onChange={(text) => onChange({ ...value, [key]: text })}
          />
        </Tabs.Content>
      ))}
    </Tabs.Root>
  )
}
