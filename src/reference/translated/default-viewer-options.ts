import type { SpecleafProps } from '..'

/** The viewer has no bar of its own beside a text or a dialog. */
export const defaultViewerOptions: SpecleafProps['header'] = {
  showThemeToggle: false,
  showSettings: false,
  title: '',
}
