import type { PanelSizes } from './use-persisted-split'

/** The splits that several screens share: the key of local storage and the sizes at first. */
export const layoutSplitKeys = {
  // Spelled without the last "t" since its first day.
  multiBody: { storageKey: 'main-layou:multi-body', defaultSizes: [18, 82] },
  requestResponse: { storageKey: 'main-layout:request-response', defaultSizes: [55.7, 44.3] },
  messageGroups: { storageKey: 'main-layout:message-groups-v2', defaultSizes: [24, 76] },
  terminal: { storageKey: 'main-layout:terminal-splitter', defaultSizes: [100, 0] },
} satisfies Record<string, { storageKey: string; defaultSizes: PanelSizes }>
