/*
 * Connects the application's console store to the log view, with the source of each entry and a
 * button that clears the store.
 */
import { useTranslation } from 'react-i18next'
import { createFrozenSelector } from '../../ui-kit/keep-alive'
import { ConsoleLogView } from './console-log-view'
import { useConsoleStore } from './console-store'

/**
 * Output that arrives while the pane is hidden doesn't reach it until it is visible again.
 */
const useFrozenConsole = createFrozenSelector(useConsoleStore)

/** What all requests have printed. */
export function ConsolePane() {
  const { t } = useTranslation()
  return (
    <ConsoleLogView
      entries={useFrozenConsole((state) => state.entries)}
      showSource
      onClear={useConsoleStore.getState().clear}
      emptyTitle={t('console.emptyTitle')}
      emptyDescription={t('console.emptyDescription')}
    />
  )
}
