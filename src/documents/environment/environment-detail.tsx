/*
 * Edits one environment: its name, its address and its variables, with buttons to use it, stop
 * using it or delete it. The fields hand their text to the store through the change functions, and
 * the stored environment comes back as a prop, from which the heading and the check of the address
 * are worked out. Deleting takes two steps within the header, and each way out of the question
 * says where the focus goes next.
 */
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { environmentUrl } from '../../request/model/server-rows'
import type { EnvironmentProfile } from '../../request/model/variables'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { Check, Trash2 } from '../../ui-kit/icons'
import { changeEnvironment, removeEnvironment, typeBaseUrl } from './change-variables'
import { chooseForAll, useEnvironmentInUse } from './choose-environment'
import { DebouncedCommitInput } from './debounced-commit-input'
import { VariableGroup } from './variable-group'

/**
 * The parent decides whether an environment is new; here that only puts the focus on the name
 * field when the detail mounts.
 */
interface EnvironmentDetailProps {
  environment: EnvironmentProfile
  /** It was created just now. */
  isNew: boolean
}

/** One environment of the user's own. */
export function EnvironmentDetail({ environment, isNew }: EnvironmentDetailProps) {
  const { t } = useTranslation()
  const nameId = useId()
  const urlId = useId()
  // These are the stored values, so the heading and the address error follow what a field has
  // committed, not each keystroke.
  const { id, name, url } = environment
  const isActive = useEnvironmentInUse() === id
  // One without an address has its variables all the same.
  const isValid = environmentUrl(url) !== undefined || !url.trim()
  // A bad address is stored like any other and only reported: it disables the button that starts
  // using the environment, while one already in use can still be stopped. An address of blanks
  // counts as none and raises no error.
  return (
    <div className="kr-environment-detail">
      <header>
        <div>
          <h3>{name.trim() || t('environment.unnamedEnv')}</h3>
          <p>{t('environment.envVarsHint')}</p>
        </div>
        {isActive ? (
          <Button
            aria-pressed="true"
            leadingIcon={<Check />}
            title={t('environment.stopUsing')}
            onClick={() => chooseForAll('')}
          >
            {t('environment.active')}
          </Button>
        ) : (
          <Button
            variant="primary"
            disabled={!isValid}
            title={isValid ? undefined : t('environment.baseUrlError')}
            onClick={() => chooseForAll(id)}
          >
            {t('environment.useEnvironment')}
          </Button>
        )}
        <DeleteEnvironment environment={environment} />
      </header>
      <div className="kr-environment-fields">
        <label htmlFor={nameId}>{t('environment.name')}</label>
        <DebouncedCommitInput
          id={nameId}
          value={name}
          autoFocus={isNew}
          placeholder={t('environment.namePlaceholder')}
          onCommit={(next) => changeEnvironment(id, { name: next })}
        />
        <label htmlFor={urlId}>{t('environment.baseUrl')}</label>
        <DebouncedCommitInput
          id={urlId}
          value={url}
          inputMode="url"
          aria-invalid={!isValid}
          placeholder="https://api.example.com"
          onCommit={(next) => typeBaseUrl(id, next)}
        />
        {!isValid && (
          <p role="alert" className="kr-variable-problem">
            {t('environment.baseUrlError')}
          </p>
        )}
      </div>
      <VariableGroup
        title={t('environment.envVarsTitle')}
        addLabel={t('environment.addVar')}
        place={{ scope: 'environment', serverId: id }}
      />
    </div>
  )
}

/**
 * Swaps the delete button for a question in the same place, so nothing is removed by a single
 * click. The label names the environment by its trimmed name, or by its address when the name is
 * blank.
 */
function DeleteEnvironment({ environment: { id, name, url } }: { environment: EnvironmentProfile }) {
  const { t } = useTranslation()
  const [isAsking, setAsking] = useState(false)
  // The button is unmounted while the question is shown. Cancelling therefore passes a function
  // that reads the ref late, when it holds the button that has been mounted again.
  const deletion = useRef<HTMLButtonElement>(null)
  if (!isAsking) {
    return (
      <Button
        ref={deletion}
        variant="ghost"
        leadingIcon={<Trash2 />}
        aria-label={t('environment.deleteNamed', { name: name.trim() || url })}
        onClick={() => setAsking(true)}
      >
        {t('common.delete')}
      </Button>
    )
  }
  // The focus starts on the cancel button, so that pressing Enter straight away keeps the
  // environment.
  return (
    <span className="kr-environment-question" role="alert">
      {t('environment.deleteQuestion')}
      <Button
        autoFocus
        onClick={() =>
          changeAndFocus(
            () => setAsking(false),
            () => deletion.current,
          )
        }
      >
        {t('common.cancel')}
      </Button>
      <Button
        variant="danger"
        onClick={({ currentTarget }) => {
          // Looked up before the removal: this button disappears with its environment, and a
          // detached element can no longer reach the panel through its ancestors.
          const panel = currentTarget.closest('.kr-environment-panel')!
          // After the removal the panel falls back to another selection, so the rail entry to
          // focus is searched for late, by its aria-current mark.
          changeAndFocus(
            () => removeEnvironment(id),
            () => panel.querySelector('[aria-current]'),
          )
        }}
      >
        {t('common.delete')}
      </Button>
    </span>
  )
}
