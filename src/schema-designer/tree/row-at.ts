/** The row of the table, and the control in it, that an event came from. */
export function rowAt(target: EventTarget): { index: number; cell?: string } | undefined {
  if (!(target instanceof Element)) return undefined
  const row = target.closest<HTMLElement>('[data-row]')
  const cell = target.closest<HTMLElement>('[data-cell]')?.dataset.cell
  return row ? { index: Number(row.dataset.row), cell } : undefined
}
