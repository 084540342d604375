/*
 * Shows one line with the assistant's status or error and the button that fits it. Everything is
 * derived on each render from the chat state and the active document, and nothing is kept here.
 * Work in progress comes first and can be paused; after it an error offers a new attempt, and
 * without an error an unfinished plan can be continued.
 */
import { useTranslation } from 'react-i18next'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { Pause, Play, RotateCw, TriangleAlert } from '../../ui-kit/icons'
import { Spinner } from '../../ui-kit/spinner'
import { isRunning } from '../conversation/conversation-state'
import { latestReply, openProposals } from '../model/open-proposals'
import { onContinue, onRegenerate } from '../model/own-requests'
import { isImplemented } from '../model/reply/endpoint-plan'
import { useChat, useChatState } from './chat-context'

/** How the assistant stands, and how the user can push it on. */
export function ProgressLine() {
  const { t } = useTranslation()
  const { ask, pause, sendPrepared } = useChat()
  const state = useChatState((all) => all)
  const { error, lastRequest, plan, questions, patchErrors, messages } = state
  const status = state.status?.()
  // An empty plan lacks nothing; a single planned endpoint that the document doesn't have yet is
  // enough.
  const lacksPlanned = useActiveSpec(({ document }) =>
    plan.some((planned) => !isImplemented(document, planned)),
  )
  // Recognised by its translated text, so the status has to be built from this same key and in the
  // current language.
  const goesOn = status === t('aiChat.status.continuingDesign')
  const isBusy = isRunning(state) || goesOn
  // Open proposals and questions wait for the user, so nothing offers to continue before they are
  // settled.
  const isWaiting = openProposals(latestReply(messages)).length + questions.size > 0
  // An error that a patch left behind is answered with "regenerate" instead of "retry".
  const isRefused = [...patchErrors.values()].includes(error)
  // That is nobody's mistake.
  const lacksModel = error === t('aiModel.none')
  const isWrong = !isBusy && error !== '' && !lacksModel
  // The error counts as told if the last message contains it either raw or as it is worded for the
  // user; the line then falls back to the status.
  const isTold = isRefused || [error, said(error)].some((each) => messages.at(-1)?.content.includes(each))
  if (!isBusy && !error && !status) return null
  return (
    <div className="kr-chat-progress" data-failed={isWrong || undefined}>
      {isBusy ? <Spinner /> : isWrong && <TriangleAlert aria-hidden="true" />}
      {/* A card or the last message may say what is wrong. */}
      <p>{isBusy || isTold || !error ? status : said(error)}</p>
      {/* A test can only be ended, which its card and the composer offer. */}
      {isBusy && !isRunning(state, 'scenario') && (
        <Button size="xs" variant="ghost" leadingIcon={<Pause />} onClick={pause}>
          {t('planProgress.pause')}
        </Button>
      )}
      {!isBusy && isRefused && (
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<RotateCw />}
          onClick={() => sendPrepared(onRegenerate)}
        >
          {t('planProgress.regenerate')}
        </Button>
      )}
      {!isBusy && error && !isRefused && lastRequest && (
        <Button size="xs" variant="ghost" leadingIcon={<RotateCw />} onClick={() => ask(lastRequest)}>
          {t('planProgress.retry')}
        </Button>
      )}
      {!isBusy && !error && !isWaiting && lacksPlanned && (
        <Button size="xs" variant="ghost" leadingIcon={<Play />} onClick={() => ask(onContinue)}>
          {t('planProgress.continue')}
        </Button>
      )}
    </div>
  )
}
