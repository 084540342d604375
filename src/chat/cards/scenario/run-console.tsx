import { useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isolated } from '../../../locales/our-sentences'
import { said } from '../../../locales/said'
import type { ScenarioRunCard } from '../../../scenario/model/cards/run-card'
import { shownLine } from '../../../scenario/model/run/shown-line'
import { SquareTerminal } from '../../../ui-kit/icons'

/** The check that a line is about. */
const check = /^(\s*[✓✕✗] )(.+?)(?= — |$)/

/** What a run has told, line by line. It follows the newest unless the user reads above. */
export function RunConsole({ logs }: Pick<ScenarioRunCard, 'logs'>) {
  const { t, i18n } = useTranslation()
  const say = (key: string, values?: object) => isolated(t(key, { ...values }), i18n.language)
  /** The page has named it in the user's language. */
  const inItsDirection = (line: string) =>
    line.replace(check, (all, mark: string, name: string) =>
      /\p{Script=Arabic}/u.test(name) ? mark + isolated(name, i18n.language) : all,
    )
  const body = useRef<HTMLDivElement>(null)
  const isAtEnd = useRef(true)
  const last = logs.at(-1)?.id
  useLayoutEffect(() => {
    if (last !== undefined && isAtEnd.current) body.current!.scrollTop = body.current!.scrollHeight
  }, [last])
  return (
    <section className="kr-run-console" data-theme="dark">
      <header>
        <SquareTerminal aria-hidden="true" />
        {t('aiChat.cards.scenario.consoleRun')}
      </header>
      <div
        ref={body}
        dir="ltr"
        role="log"
        aria-live="off"
        aria-label={t('aiChat.cards.scenario.consoleAria')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: whoever has no pointer scrolls with the keys
        tabIndex={0}
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          isAtEnd.current = scrollHeight - scrollTop - clientHeight < 24
        }}
      >
        {logs.map(({ id, level, text }) => (
          <p key={id} data-level={level}>
            {said(inItsDirection(shownLine(text, say))) || '\u00a0'}
          </p>
        ))}
      </div>
    </section>
  )
}
