/*
 * Takes the first waiting question and shows the view for its kind: a plain dialog for a yes or
 * no, the file chooser for the rest. The answer goes back under the id of the question, as a list
 * of paths or null for a no. Credential questions get their turn when no other waits.
 */
import { Suspense } from 'react'
import { useTranslation } from 'react-i18next'
import type { ShellQuestion } from '../../bridge/services/shell'
import { CredentialQuestions } from '../../documents/credentials/credential-question'
import { Button } from '../../ui-kit/button'
import { lazyView } from '../../ui-kit/lazy-view'
import { Modal } from '../../ui-kit/modal'
import { answerQuestion, useWaitingQuestions } from './waiting-questions'

/**
 * The chooser is loaded when it is first needed; lazyView wants it as a default export.
 */
const FileChooser = lazyView(async () => ({ default: (await import('./file-chooser')).FileChooser }))

/** Shows what the host asks of the user, one question at a time. */
export function HostQuestions() {
  const [question] = useWaitingQuestions()
  if (!question) return <CredentialQuestions />
  const answer = (paths: string[] | null) => answerQuestion(question.id, paths)
  // The id as key gives each question a fresh component, so that no name, choice or warning
  // carries over to the next.
  return question.kind === 'confirm' ? (
    <Confirmation key={question.id} question={question} onAnswer={answer} />
  ) : (
    <Suspense>
      <FileChooser key={question.id} question={question} onAnswer={answer} />
    </Suspense>
  )
}

interface ConfirmationProps {
  question: Extract<ShellQuestion, { kind: 'confirm' }>
  /**
   * An empty list is the yes here, as a confirmation has no paths.
   */
  onAnswer: (paths: string[] | null) => void
}

function Confirmation({ question, onAnswer }: ConfirmationProps) {
  const { t } = useTranslation()
  const { title, text, accept, cancel = 'common.cancel', danger, values } = question
  return (
    <Modal
      open
      onClose={() => onAnswer(null)}
      role="alertdialog"
      size="sm"
      title={t(title, values)}
      closeLabel={t('common.close')}
      footer={
        <>
          <Button onClick={() => onAnswer(null)}>{t(cancel)}</Button>
          <Button variant={danger ? 'danger' : 'primary'} onClick={() => onAnswer([])}>
            {t(accept)}
          </Button>
        </>
      }
    >
      {t(text, values)}
    </Modal>
  )
}
