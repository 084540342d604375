/*
 * Draws a greeting, one way forward and the steps of a review as a numbered list. The callback
 * decides the way forward: with it there is a button that opens a project, without it a notice
 * that the desktop app is needed.
 */
import { useTranslation } from 'react-i18next'
import { DesktopRequiredNotice } from '../platform/desktop-required-notice'
import { Button } from '../ui-kit/button'
import { FolderOpen, GitCompare, Send, ShieldCheck } from '../ui-kit/icons'

/**
 * Pairs of an icon and a translation key, in the order in which the list numbers them. The
 * translation key is also the React key of its item, so it must not appear twice.
 */
const steps = [
  [<FolderOpen key="open" />, 'quality.welcomeStep1'],
  [<GitCompare key="compare" />, 'quality.welcomeStep2'],
  [<Send key="send" />, 'quality.welcomeStep3'],
] as const

/** Stands where no project is open. Without a way to choose one it is a browser tab. */
export function QualityWelcome({ onChoose }: { onChoose?: () => void }) {
  const { t } = useTranslation()
  return (
    <section className="kr-quality-welcome">
      <ShieldCheck />
      <h1>{t('quality.welcomeTitle')}</h1>
      <p>{t('quality.welcomeBody')}</p>
      {onChoose ? (
        <Button variant="primary" leadingIcon={<FolderOpen />} onClick={onChoose}>
          {t('quality.openProject')}
        </Button>
      ) : (
        <DesktopRequiredNotice feature="quality" />
      )}
      <h2>{t('quality.howItWorks')}</h2>
      <ol>
        {steps.map(([icon, text]) => (
          <li key={text}>
            {icon}
            {t(text)}
          </li>
        ))}
      </ol>
    </section>
  )
}
