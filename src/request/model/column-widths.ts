export type ColumnId = 'name' | 'value' | 'type' | 'required' | 'description'

interface Column {
  width: number
  min: number
  max: number
}

/** In the order of a table, in pixels. */
export const columns: Record<ColumnId, Column> = {
  name: { width: 180, min: 110, max: Number.POSITIVE_INFINITY },
  value: { width: 220, min: 120, max: Number.POSITIVE_INFINITY },
  type: { width: 140, min: 120, max: Number.POSITIVE_INFINITY },
  required: { width: 100, min: 100, max: 140 },
  description: { width: 260, min: 140, max: Number.POSITIVE_INFINITY },
}

export type ColumnWidths = Partial<Record<ColumnId, number>>

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(max, value))
const sum = (numbers: number[]) => numbers.reduce((total, each) => total + each, 0)

/** The columns in the same proportions, together as wide as there is room, within what each allows. */
export function fitColumns(widths: ColumnWidths, visible: readonly ColumnId[], room: number): ColumnWidths {
  const bounds = visible.map((id) => columns[id])
  const target = clamp(room, sum(bounds.map(({ min }) => min)), sum(bounds.map(({ max }) => max)))
  const bases = visible.map((id) => widths[id] ?? columns[id].width)
  const scaled = (factor: number) =>
    bases.map((base, at) => clamp(base * factor, bounds[at]!.min, bounds[at]!.max))

  let [low, high] = [0, Math.max(1, target / Math.min(...bases))]
  for (let step = 0; step < 40; step++) {
    const middle = (low + high) / 2
    if (sum(scaled(middle)) < target) low = middle
    else high = middle
  }
  const fitted = scaled((low + high) / 2)
  return { ...widths, ...Object.fromEntries(visible.map((id, at) => [id, fitted[at]])) }
}

/** The border between two neighbours moved by so many pixels, or as far as both allow. */
export function moveBorder(widths: ColumnWidths, left: ColumnId, right: ColumnId, by: number): ColumnWidths {
  const start = widths[left] ?? columns[left].width
  const both = start + (widths[right] ?? columns[right].width)
  const low = Math.max(columns[left].min, both - columns[right].max)
  const high = Math.min(columns[left].max, both - columns[right].min)
  if (low > high) return widths
  const width = clamp(start + by, low, high)
  return { ...widths, [left]: width, [right]: both - width }
}
