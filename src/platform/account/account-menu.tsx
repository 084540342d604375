import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { AccountSummary } from '../../bridge/services/account'
import { numberText, timeText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import { ExternalLink, LogOut, RefreshCw } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import { AccountPageButton } from './account-page-button'
import { AccountTrigger } from './account-trigger'
import { useAccount } from './use-account'
import '../progress.css'
import './account-menu.css'

/**
 * Who is signed in to the hosted AI service, and how much of the plan is left.
 *
 * @param withoutService stands in its place where there is no such service
 */
export function AccountMenu({ withoutService }: { withoutService: ReactNode }) {
  const { t } = useTranslation()
  const { summary, problem, isWaiting, refreshing, upToDate, refresh, signOut } = useAccount()
  const { displayName, email, avatarUrl } = summary?.user ?? {}
  const name = displayName || email || t('accountMenu.account')
  if (problem === 'noService') return withoutService
  // Whether there is an account at all is not known yet.
  if (!summary && !problem && !isWaiting) return null
  const problemText = problem && t(`accountMenu.${problem}`)

  function plan({ tasks, credits }: AccountSummary): string {
    if (tasks) return `${tasks.name} · ${t('taskBilling.chat', { count: tasks.chat.remaining })}`
    const amount = numberText(credits.remaining)
    return `${credits.name} · ${t('accountMenu.credits', { count: credits.remaining, amount })}`
  }

  return (
    <div className="kr-account">
      <Popover
        title={name}
        placement="top-start"
        className="kr-account-popover"
        trigger={
          <AccountTrigger
            aria-label={`${name} · ${t('accountMenu.account')}`}
            avatar={
              avatarUrl ? <img src={avatarUrl} alt="" referrerPolicy="no-referrer" /> : name[0]!.toUpperCase()
            }
            name={name}
            detail={summary ? plan(summary) : (problemText ?? t('accountMenu.loading'))}
          >
            <span aria-hidden="true">···</span>
          </AccountTrigger>
        }
      >
        {summary && <Allowances summary={summary} />}
        {problemText && <p role="alert">{problemText}</p>}
        <div className="kr-account-actions">
          <AccountPageButton variant="ghost" leadingIcon={<ExternalLink />}>
            {t('accountMenu.manage')}
          </AccountPageButton>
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
      </Popover>
    </div>
  )
}

function Allowances({ summary: { tasks, credits } }: { summary: AccountSummary }) {
  const { t } = useTranslation()
  const { resetsAt } = tasks ?? credits
  const date = timeText(resetsAt, tasks ? 'moment' : 'dayAndTime')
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
