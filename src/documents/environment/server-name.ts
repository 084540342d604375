import { i18n } from '../../locales/i18n'

/** What a server is called that its author has not described. */
export const serverName = (place: number): string => i18n.t('environment.serverNumber', { number: place })
