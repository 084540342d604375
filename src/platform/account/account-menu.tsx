import { ExternalLink, LogOut, RefreshCw } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { onOfficialSite } from '../../base/web-addresses'
import type { AccountSummary } from '../../bridge/services/account'
import { Button } from '../../ui-kit/button'
import { Popover } from '../../ui-kit/popover'
import { openExternal } from '../open-external'
import { useAccount } from './use-account'
import '../progress.css'
import './account-menu.css'

const accountPage = onOfficialSite('/account')

/** Who is signed in to the hosted AI service, and how much of the plan is left. */
export function AccountMenu() {
  const { t, i18n } = useTranslation()
  const { summary, problem, refreshing, upToDate, refresh, signOut } = useAccount()
  const { displayName, email, avatarUrl } = summary?.user ?? {}
  const name = displayName || email || t('accountMenu.account')
  const problemText = problem && t(`accountMenu.${problem}`)

  function plan({ tasks, credits }: AccountSummary): string {
    return tasks
      ? `${tasks.name} · ${t('taskBilling.chat', { count: tasks.chat.remaining })}`
      : `${credits.name} · ${credits.remaining.toLocaleString(i18n.language)} ${t('accountMenu.credits')}`
  }

  return (
    <div className="kr-account">
      <Popover
        title={name}
        placement="top-start"
        className="kr-account-popover"
        trigger={
          <button
            type="button"
            className="kr-account-trigger"
            aria-label={`${name} · ${t('accountMenu.account')}`}
          >
            <span className="kr-account-avatar" aria-hidden="true">
              {avatarUrl ? (
                <img src={avatarUrl} alt="" referrerPolicy="no-referrer" />
              ) : (
                name[0]!.toUpperCase()
              )}
            </span>
            <span className="kr-account-name">
              <b>{name}</b>
              <span>{summary ? plan(summary) : (problemText ?? t('accountMenu.loading'))}</span>
            </span>
            <span aria-hidden="true">···</span>
          </button>
        }
      >
        {summary && <Allowances summary={summary} />}
        {problemText && (
          <p role={problem === 'noService' ? undefined : 'alert'} data-problem={problem}>
            {problem === 'noService' ? t('accountMenu.noServiceDetail') : problemText}
          </p>
        )}
        {problem !== 'noService' && (
          <div className="kr-account-actions">
            {accountPage && (
              <Button
                variant="ghost"
                leadingIcon={<ExternalLink />}
                onClick={() => void openExternal(accountPage)}
              >
                {t('accountMenu.manage')}
              </Button>
            )}
            <Button
              variant="ghost"
              leadingIcon={<RefreshCw className={refreshing ? 'kr-account-spinning' : undefined} />}
              disabled={refreshing}
              onClick={() => void refresh()}
            >
              <span role={upToDate ? 'status' : undefined}>
                {t(`accountMenu.${refreshing ? 'refreshing' : upToDate ? 'updated' : 'refresh'}`)}
              </span>
            </Button>
            <Button variant="ghost" leadingIcon={<LogOut />} onClick={() => void signOut()}>
              {t('accountMenu.logout')}
            </Button>
          </div>
        )}
      </Popover>
    </div>
  )
}

function Allowances({ summary: { tasks, credits } }: { summary: AccountSummary }) {
  const { t, i18n } = useTranslation()
  const { resetsAt } = tasks ?? credits
  const date = new Date(resetsAt).toLocaleString(
    i18n.language,
    tasks ? undefined : { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' },
  )
  const part = Math.min(1, Math.max(0, credits.remaining / Math.max(1, credits.allowance)))
  return (
    <>
      {tasks ? (
        <>
          <Allowance label={t('taskBilling.chatLabel')} {...tasks.chat} />
          <Allowance label={t('taskBilling.reviewLabel')} {...tasks.review} />
        </>
      ) : (
        <Allowance label={t('accountMenu.remaining')} {...credits} text={`${Math.round(100 * part)}%`} />
      )}
      <p className="kr-account-resets">{t('accountMenu.resets', { date })}</p>
    </>
  )
}

interface AllowanceProps {
  label: string
  remaining: number
  allowance: number
  text?: string
}

function Allowance({ label, remaining, allowance, text = `${remaining} / ${allowance}` }: AllowanceProps) {
  return (
    <div className="kr-account-allowance">
      <span>
        {label} · {text}
      </span>
      <progress className="kr-progress" value={remaining} max={Math.max(1, allowance)} aria-label={label} />
    </div>
  )
}
