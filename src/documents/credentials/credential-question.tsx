/*
 * Shows the oldest question of the shared store as an alert dialog and passes what the user
 * presses on to answerQuestion. That takes the question out of the store, so the next one appears
 * by itself, or nothing does when none is left. A wish with an origin asks about sending there,
 * with the reason why; one without asks only about the use of foreign secrets.
 */
import { useTranslation } from 'react-i18next'
import type { CredentialWish } from '../../request/model/credentials/credential-home'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { environmentOrigin } from '../environment/choose-environment'
import { useVariablesStore } from '../variables/variables-store'
import { answerQuestion, canGoHome, useCredentialQuestions } from './credential-questions'

/** Asks before credentials go where nobody has chosen them to, one question at a time. */
export function CredentialQuestions() {
  const { t } = useTranslation()
  // Takes the first of the list, which is undefined when nobody waits.
  const [question] = useCredentialQuestions()
  if (!question) return null
  const { wish } = question
  const { name, origin, foreign } = wish
  // Empty when no foreign secret is involved, which hides the paragraph about them.
  const names = foreign.map((secret) => secret.name).join(', ')
  // Closing the dialog counts as a no, just like the cancel button, so the waiting request gets
  // its answer either way.
  const keep = () => void answerQuestion(question, 'keep')
  return (
    <Modal
      open
      onClose={keep}
      role="alertdialog"
      title={
        origin
          ? t('hostQuestions.credentials.title', { name, host: new URL(origin).host })
          : t('hostQuestions.credentials.useTitle', { name })
      }
      footer={
        <>
          <Button onClick={keep}>{t('common.cancel')}</Button>
          {canGoHome(wish) && (
            <Button onClick={() => void answerQuestion(question, 'send home')}>
              {t('hostQuestions.credentials.sendHome')}
            </Button>
          )}
          <Button variant="primary" onClick={() => void answerQuestion(question, 'send')}>
            {t(origin ? 'debug.send' : 'hostQuestions.credentials.allow')}
          </Button>
        </>
      }
    >
      {origin ? (
        <>
          <Reason {...wish} origin={origin} />
          {names && <p>{t('hostQuestions.credentials.foreign', { names })}</p>}
        </>
      ) : (
        t('hostQuestions.credentials.useText', { name, names })
      )}
    </Modal>
  )
}

/** Why the request would go there. */
function Reason({ name, origin, ledBy }: CredentialWish & { origin: string }) {
  const { t } = useTranslation()
  const environment = useVariablesStore(({ servers }) =>
    servers.find(({ url }) => environmentOrigin(url) === origin),
  )
  // What led the request there comes before the environment: a redirect to the address of Staging
  // is explained as a redirect. Where nothing applies, only the general sentence is left.
  const reason =
    ledBy === 'script'
      ? t('hostQuestions.credentials.byScript')
      : ledBy === 'redirect'
        ? t('hostQuestions.credentials.byRedirect')
        : environment && t('hostQuestions.credentials.byEnvironment', { environment: environment.name })
  return <p>{[reason, t('hostQuestions.credentials.elsewhere', { name })].filter(Boolean).join(' ')}</p>
}
