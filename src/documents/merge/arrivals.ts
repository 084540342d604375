import { create } from 'zustand'
import { i18n } from '../../locales/i18n'
import { appToaster } from '../../ui-kit/app-toaster'

/** What another program's change brought into a text that was being edited. */
export interface Arrival {
  id: string
  name: string
  before: string
  after: string
}

/** The one that the user looks at. */
export const useShownArrival = create<{ shown?: Arrival | undefined }>()(() => ({}))

export const showArrival = (shown?: Arrival): void => useShownArrival.setState({ shown })

export function tellArrival(arrival: Arrival): void {
  const { id, name } = arrival
  appToaster.create({
    id: `arrival:${id}`,
    type: 'info',
    title: i18n.t('dialogs.arrival.title', { name }),
    description: i18n.t('dialogs.arrival.text'),
    action: { label: i18n.t('dialogs.arrival.show'), onClick: () => showArrival(arrival) },
  })
}
