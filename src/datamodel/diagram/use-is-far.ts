import { useViewportStore } from '@xyflow/react'

/** Whether the user looks from so far away that the columns of a card can't be read. */
export const useIsFar = (): boolean => useViewportStore(({ transform }) => transform[2] < 0.45)
