import './spinner.css'

/** Says "busy" to the eye only: whoever shows it also marks the busy element with `aria-busy` or a text. */
export function Spinner({ size = 'sm' }: { size?: 'sm' | 'lg' }) {
  return <span className="kr-spinner" data-size={size} aria-hidden="true" />
}
