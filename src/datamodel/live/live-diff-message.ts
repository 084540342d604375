import { i18n } from '../../locales/i18n'
import type { ComparisonItem } from '../core/live/compare-with-live'

/** What a difference between the model and a live table says to the user. */
export const liveDiffMessage = (item: ComparisonItem, table: string): string =>
  i18n.t(`database.live.diff.${item.kind}`, {
    table,
    column: 'column' in item ? item.column : 'liveColumn' in item ? item.liveColumn : '',
    modelType: 'modelType' in item ? item.modelType : '',
    liveType: ('liveType' in item && item.liveType) || '',
    defaultValue: item.message,
  })
