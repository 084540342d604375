export interface PlacedCard {
  id: string
  height: number
}

export interface PlacedArrow {
  id: string
  parent: string
  child: string
}

export interface Position {
  x: number
  y: number
}

export const cardWidth = 224
export const margin = 16
/** Between cards one above the other, and between columns: there is where the lines run. */
export const gap = 28
export const aisle = 96
export const columnWidth = cardWidth + aisle
