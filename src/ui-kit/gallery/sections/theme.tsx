/*
 * Shows the theme picker and, below it, the colour tokens in groups. The swatches read CSS
 * variables, so they follow the theme without a render.
 */
import { ThemePicker } from '../../theme/theme-picker'
import { Specimen } from '../specimen'

/**
 * Names without their prefix: 'danger' is drawn with `--color-danger`, and the last group appends
 * '-soft' to get `--color-danger-soft`. A name without a variable leaves its swatch transparent.
 */
const colours = {
  Surfaces: ['surface', 'surface-subtle', 'surface-hover', 'surface-selected', 'surface-raised'],
  Borders: ['border-subtle', 'border-default', 'border-strong', 'focus-ring'],
  Texts: ['text-primary', 'text-secondary', 'text-tertiary', 'text-disabled', 'text-inverse'],
  Accents: ['accent', 'on-accent', 'accent-bg-soft', 'accent-blue', 'secret', 'dynamic'],
  States: ['danger', 'warning', 'success', 'info', 'teal', 'graphql'],
  'Soft states': ['danger', 'warning', 'success', 'info', 'teal', 'graphql'].map((name) => `${name}-soft`),
}

export default function Theme() {
  return (
    <>
      <Specimen title="Choice">
        <ThemePicker hideTitle />
      </Specimen>
      {Object.entries(colours).map(([title, names]) => (
        <Specimen key={title} title={title}>
          {names.map((name) => (
            <div key={name} className="gallery-colour">
              <span style={{ background: `var(--color-${name})` }} />
              {name}
            </div>
          ))}
        </Specimen>
      ))}
    </>
  )
}
