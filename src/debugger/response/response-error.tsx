/*
 * Explains a failed run and offers the ways on that fit it. The message, with its secrets hidden,
 * is sorted into a kind, which picks the title and decides whether the desktop app, a mock server
 * or a setting is offered. Buttons act through contexts: one sends again, one opens a setting, one
 * sends as it is, and where a context gives nothing to call, its step is left out or does nothing.
 * Copying and asking the assistant start from the untouched request and leave the hiding to the
 * functions that write their text.
 */
import { useContext } from 'react'
import { useTranslation } from 'react-i18next'
import { useAiBackend } from '../../ai/ai-backend'
import { onOfficialSite } from '../../base/web-addresses'
import { openEnvironmentDialog } from '../../documents/environment/open-environment-dialog'
import { said } from '../../locales/said'
import { openExternal } from '../../platform/open-external'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { redactSecrets } from '../../request/model/redact-secrets'
import {
  errorDisplayKind,
  type RequestErrorKind,
  settingHintForError,
} from '../../request/model/request-error'
import { errorTitleKeys } from '../../request/model/response-texts'
import {
  connectionErrorKey,
  displayMethod,
  troubleshootPrompt,
  troubleshootText,
} from '../../request/model/troubleshoot'
import { undefinedNames } from '../../request/model/variables'
import { SettingFocusContext } from '../../request/setting-focus'
import { LastRunContext, SubmitRequest } from '../../request/submit-request'
import { MockButton } from '../../tools/mock/mock-button'
import { documentWithoutServer, mockedDocument } from '../../tools/mock/mock-environment'
import { Button } from '../../ui-kit/button'
import { classNames } from '../../ui-kit/class-names'
import {
  Braces,
  Check,
  Copy,
  Download,
  KeyRound,
  MonitorDown,
  Send,
  Settings,
  Sparkles,
  TriangleAlert,
} from '../../ui-kit/icons'
import { useCopy } from '../../ui-kit/use-copy'
import './response-error.css'
import type { ResponseProtocol } from './response-protocol'

export interface ResponseErrorProps {
  /**
   * As it came, so it may hold secrets; it must not be put on the page before they are hidden.
   */
  message: string
  method?: string
  url?: string
  protocol?: ResponseProtocol
  code?: RequestErrorKind | null
  className?: string
}

/**
 * If this is empty, the button for the download is left out.
 */
const downloadPage = onOfficialSite('/download.html')

/** Stands where the response would be when a run has failed: why, and what can be done about it. */
export function ResponseError({ message, method, url, protocol, code, className }: ResponseErrorProps) {
  const { t } = useTranslation()
  // What is shown and sorted comes from this copy, not from the message itself.
  const failure = { message: redactSecrets(message), code: code ?? undefined }
  // Still has the secrets in its message and address. Use it only with troubleshootText and
  // troubleshootPrompt, never for display.
  const request = { protocol, method, url, message }
  const kind = errorDisplayKind(failure)
  const isDesktop = kind === 'desktop'
  const facts = [
    ['protocol', protocol],
    ['method', displayMethod(protocol, method)?.toUpperCase()],
    ['url', url && redactSecrets(url)],
  ] as const

  // All three must hold: nothing answered, this platform can run mock servers, and there is an
  // address to look up.
  const mayBeMocked = kind === 'network' && window.mockApi && url
  // A document whose mock server belongs to this address; then the text says that the server has
  // stopped, in place of the error.
  const mocked = mayBeMocked ? mockedDocument(url) : undefined
  // Otherwise a document that has no server may still be mocked. It gets the same button, but the
  // error keeps its own words.
  const toMock = mocked ?? (mayBeMocked ? documentWithoutServer(url) : undefined)

  // May be missing, so it is called with care once the mock server has started.
  const submit = useContext(SubmitRequest)
  const { sendAsItIs } = useContext(LastRunContext)
  const { open } = useContext(SettingFocusContext)
  // A backend that is not known yet counts as none. The assistant can still be asked then, but its
  // button does not stand out.
  const hasModel = useAiBackend(({ backend }) => backend !== undefined && backend.kind !== 'none')
  // Our own sentence before it names more than what went wrong.
  const cause = connectionErrorKey(failure.message)
    ? failure.message.replace(/^[^\n]*\n/, '')
    : failure.message
  // Looks at the cause alone. If the first line is a known sentence of ours, "Ours\nself signed
  // certificate" is judged by its second line, so that words of ours do not point to a wrong
  // setting. A message of one line stays whole, as there is no line break to cut at.
  const setting = settingHintForError({ ...failure, message: cause })
  const { outcome, copy } = useCopy(1600)
  const isCopied = outcome === 'copied'
  // Takes "Variables id, token are not defined." apart into id and token, and gives an empty list
  // for other messages.
  const missing = undefinedNames(message)
  // An empty secret is told by its code and may come without names; the dialog then opens with an
  // empty list.
  const lacksVariable = code === 'empty_secret' || missing.length > 0
  // The assistant is the main button only if nothing more direct is on offer. A mock server goes
  // before a setting, since both may fit the same network error. Facts without a value are
  // skipped, and with none the whole list is.
  return (
    <div role="alert" className={classNames('kr-response-error', className)}>
      <h3>
        {isDesktop ? <MonitorDown aria-hidden="true" /> : <TriangleAlert aria-hidden="true" />}
        {t(errorTitleKeys[kind])}
      </h3>
      <p>{mocked ? t('responseError.mockStopped') : said(failure.message)}</p>
      {facts.some(([, value]) => value) && (
        <dl>
          {facts.map(
            ([name, value]) =>
              value && (
                <div key={name}>
                  <dt>{t(`responseError.${name}`)}</dt>
                  <dd title={value}>
                    <bdi>{value}</bdi>
                  </dd>
                </div>
              ),
          )}
        </dl>
      )}
      <footer>
        <Button
          size="xs"
          leadingIcon={isCopied ? <Check /> : <Copy />}
          onClick={() => copy(troubleshootText(request))}
        >
          {t(isCopied ? 'responseError.copied' : 'responseError.copy')}
        </Button>
        {sendAsItIs && (
          <Button size="xs" leadingIcon={<Send />} onClick={sendAsItIs}>
            {t('responseError.sendAnyway')}
          </Button>
        )}
        {isDesktop ? (
          downloadPage && (
            <Button
              variant="primary"
              size="xs"
              leadingIcon={<Download />}
              onClick={() => openExternal(downloadPage)}
            >
              {t('responseError.downloadDesktop')}
            </Button>
          )
        ) : (
          <Button
            variant={
              toMock || setting || lacksVariable || code === 'sign_in' || !hasModel ? 'secondary' : 'primary'
            }
            size="xs"
            leadingIcon={<Sparkles />}
            onClick={() =>
              useTroubleshootStore.getState().requestTroubleshoot(troubleshootPrompt(t, request))
            }
          >
            {t('responseError.askAi')}
          </Button>
        )}
        {lacksVariable && (
          <Button
            variant="primary"
            size="xs"
            leadingIcon={<Braces />}
            onClick={() => openEnvironmentDialog({ missing })}
          >
            {t('debug.manageEnvironments')}
          </Button>
        )}
        {code === 'sign_in' && (
          <Button variant="primary" size="xs" leadingIcon={<KeyRound />} onClick={() => open('auth')}>
            {t('auth.signIn.open')}
          </Button>
        )}
        {toMock && <MockButton documentId={toMock} onStarted={() => submit?.()} />}
        {setting && !isDesktop && !toMock && (
          <Button variant="primary" size="xs" leadingIcon={<Settings />} onClick={() => open(setting)}>
            {t('responseError.openSettings')}
          </Button>
        )}
      </footer>
    </div>
  )
}
