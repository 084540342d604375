import { useTranslation } from 'react-i18next'
import { DocumentVariables } from './document-variables'
import { ENVIRONMENT_SECTIONS } from './environment-sections'
import { VariableGroup } from './variable-group'

/** The variables that belong to no environment of the user's own. */
export function SharedVariablesDetail() {
  const { t } = useTranslation()
  return (
    <div className="kr-environment-detail">
      <header>
        <div>
          <h3>{t('environment.sharedTitle')}</h3>
          <p>{t('environment.sharedHint')}</p>
        </div>
      </header>
      <DocumentVariables />
      {ENVIRONMENT_SECTIONS.map(({ key, scope, label, hint, add }) => (
        <VariableGroup
          key={key}
          isOneOfMany
          title={t(label)}
          hint={t(hint)}
          addLabel={t(add)}
          place={{ scope }}
        />
      ))}
    </div>
  )
}
