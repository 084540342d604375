/**
 * Limits a control's size to the names `sm` and `xs`.
 */
export type ControlSize = 'sm' | 'xs'
