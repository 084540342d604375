import { memo, type SyntheticEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { isSecretName } from '../../base/secret-name'
import { isSecretVariable } from '../../request/model/variables'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { Trash2 } from '../../ui-kit/icons'
import { Switch } from '../../ui-kit/switch'
import { useVariablesStore } from '../variables/variables-store'
import { changeVariable, removeVariable } from './change-variables'
import { DebouncedCommitInput, DebouncedCommitLines } from './debounced-commit-input'

interface VariableRowProps {
  id: string
  isDuplicate: boolean
  /** It was added just now. */
  isNew: boolean
  /** On the last row: Enter goes on with another one. */
  onNext?: () => void
  onRemoved: (name: string, takeBack: () => void) => void
}

/** Reads its own variable, so that typing a value redraws nothing else. */
export const VariableRow = memo(function VariableRow({
  id,
  isDuplicate,
  isNew,
  onNext,
  onRemoved,
}: VariableRowProps) {
  const { t } = useTranslation()
  const variable = useVariablesStore(({ variables }) => variables.find((each) => each.id === id))
  if (!variable) return null
  const { name, value, enabled } = variable
  const label = name.trim() || t('environment.variable')
  const isSecret = isSecretVariable(variable)
  const nameTells = isSecretName(name)
  const remove = (event: SyntheticEvent) => {
    // A key would go on to work in the field that gets the focus.
    event.preventDefault()
    const { currentTarget } = event
    const group = currentTarget.closest('section')!
    const row = currentTarget.closest('li')!
    const neighbour = row.nextElementSibling ?? row.previousElementSibling
    changeAndFocus(
      () => {
        const takeBack = removeVariable(id)
        // An empty one is nothing that anybody wants back.
        if (name || value) onRemoved(label, takeBack)
      },
      () =>
        neighbour?.querySelector('.kr-text-input') ??
        group.querySelector('.kr-text-input, .kr-variable-none, .kr-variable-removed button'),
    )
  }
  return (
    <li className="kr-variable-row" data-variable={id} data-off={!enabled || undefined}>
      <Switch
        size="xs"
        checked={enabled}
        label={t('environment.enableVariable', { label })}
        onChange={(next) => changeVariable(id, { enabled: next })}
      />
      <DebouncedCommitInput
        size="xs"
        value={name}
        autoFocus={isNew}
        autoComplete="off"
        aria-label={t('environment.variableName', { label })}
        aria-invalid={isDuplicate}
        placeholder={t('environment.variableNamePlaceholder')}
        onCommit={(next) => changeVariable(id, { name: next })}
      />
      <DebouncedCommitLines
        size="xs"
        value={value}
        data-masked={isSecret || undefined}
        aria-label={t('environment.variableValue', { label })}
        placeholder={t('environment.valuePlaceholder')}
        onCommit={(next) => changeVariable(id, { value: next })}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing) return
          const { key, shiftKey, currentTarget } = event
          // Within lines the key makes another one.
          if (key === 'Enter' && !shiftKey && !currentTarget.value.includes('\n')) onNext?.()
          else if (key === 'Backspace' && !currentTarget.value && !name) remove(event)
        }}
      />
      <label className="kr-variable-secret" title={nameTells ? t('environment.secretByName') : undefined}>
        <Checkbox
          checked={isSecret}
          disabled={nameTells}
          aria-label={t('environment.secretVariable', { label })}
          onChange={({ target }) => changeVariable(id, { secret: target.checked })}
        />
        {t('environment.secret')}
      </label>
      <IconButton
        icon={<Trash2 />}
        size="xs"
        label={t('environment.deleteVariable', { label })}
        onClick={remove}
      />
      {isDuplicate && (
        <p role="alert" className="kr-variable-problem">
          {t('environment.duplicateName')}
        </p>
      )}
    </li>
  )
})
