/*
 * Shows all sections on one page, with links to them and a theme choice at the side. The section
 * modules are loaded together with this one, and the list made from them at load time feeds both
 * the links and the bodies. A section's name is its key, its anchor and the stem of its heading's
 * id, so the three must stay equal.
 */
import { type ComponentType, useLayoutEffect } from 'react'
import { SegmentedControl } from '../segmented-control'
import { useThemeStore } from '../theme/theme-store'
import './gallery.css'

/** A file in `sections/` is a section: its default export, under the file's name. */
const files = import.meta.glob<ComponentType>('./sections/*.tsx', { eager: true, import: 'default' })
/**
 * './sections/buttons.tsx' gives the name 'buttons'; in a title each hyphen becomes a space.
 */
const sections = Object.entries(files).map(([file, Section]) => {
  const name = file.slice('./sections/'.length, -'.tsx'.length)
  return { name, title: name.replaceAll('-', ' '), Section }
})

export function Gallery() {
  const { currentTheme, preference, setTheme } = useThemeStore()
  // A layout effect runs before the browser paints, so no frame appears in the former theme.
  useLayoutEffect(() => {
    document.documentElement.dataset.theme = currentTheme
  }, [currentTheme])

  return (
    <div className="gallery">
      <nav aria-label="Sections">
        <h1>Korrindal controls</h1>
        {sections.map(({ name, title }) => (
          <a key={name} href={`#${name}`}>
            {title}
          </a>
        ))}
        <SegmentedControl
          ariaLabel="Theme"
          fluid
          value={preference}
          onValueChange={(value) => setTheme(value as typeof preference)}
          options={[
            { value: 'light', label: 'Light' },
            { value: 'dark', label: 'Dark' },
            { value: 'system', label: 'System' },
          ]}
        />
      </nav>
      <main>
        {sections.map(({ name, title, Section }) => (
          <section key={name} id={name} aria-labelledby={`${name}-title`}>
            <h2 id={`${name}-title`}>{title}</h2>
            <Section />
          </section>
        ))}
      </main>
    </div>
  )
}
