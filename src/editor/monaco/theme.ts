/*
 * Builds the code editor's themes from the page's own style variables and puts them on. Two tables
 * hold the choice: one gives each token class a piece of `codeColours`, the other gives the
 * component's colour ids a variable name. `applyEditorTheme` is the way in: at the first call for
 * a theme it has `defineTheme` turn both tables into fixed values, and later calls only switch to
 * the result. So the first call for a theme needs a `document.body` and the styles in force, and a
 * variable that changes afterwards doesn't reach a theme already defined.
 */
import { codeColours } from '../../ui-kit/highlight/code-theme'
import type { Theme } from '../../ui-kit/theme/theme-store'
import { editor } from './monaco'

/**
 * The last two of the eight digits are the alpha value, and zero there means that whatever lies
 * behind the editor shows through.
 */
const transparent = '#00000000'

/** Token classes of all languages, and what they are. */
const tokens: Record<string, keyof typeof codeColours> = {
  '': 'plain',
  key: 'key',
  string: 'string',
  'string.escape': 'special',
  'string.invalid': 'wrong',
  regexp: 'special',
  number: 'number',
  keyword: 'keyword',
  comment: 'comment',
  delimiter: 'punctuation',
  operators: 'punctuation',
  operator: 'punctuation',
  'type.identifier': 'name',
  variable: 'number',
  tag: 'special',
  namespace: 'special',
  metatag: 'comment',
  'attribute.name': 'name',
  'attribute.value': 'string',
  predefined: 'name',
}

/** The component's colours by style variable; two digits more are an alpha value. */
const colours: Record<string, string> = {
  foreground: 'text-primary',
  descriptionForeground: 'text-secondary',
  errorForeground: 'danger',
  focusBorder: 'focus-ring',
  'icon.foreground': 'text-secondary',
  'widget.border': 'border-default',

  'editor.foreground': 'text-primary',
  'editor.selectionBackground': 'accent 38',
  'editor.inactiveSelectionBackground': 'accent 20',
  'editor.selectionHighlightBackground': 'accent 1c',
  'editor.wordHighlightBackground': 'accent 1c',
  'editor.findMatchBackground': 'warning 70',
  'editor.findMatchHighlightBackground': 'warning 38',
  'editor.rangeHighlightBackground': 'warning 14',
  'editor.lineHighlightBackground': 'text-primary 08',
  'editor.lineHighlightBorder': 'text-primary 00',
  'editorStickyScroll.background': 'surface',
  'editorStickyScrollGutter.background': 'surface',
  'editorStickyScrollHover.background': 'surface-hover',
  'editorStickyScroll.border': 'border-default',
  'editorStickyScroll.shadow': 'text-primary 00',
  'editorCursor.foreground': 'accent',
  'editorLineNumber.foreground': 'text-tertiary',
  'editorLineNumber.activeForeground': 'text-primary',
  'editorLineNumber.dimmedForeground': 'text-tertiary',
  'editorIndentGuide.background1': 'border-subtle',
  'editorIndentGuide.activeBackground1': 'border-default',
  'editorWhitespace.foreground': 'text-disabled',
  'editorGhostText.foreground': 'text-tertiary',
  'editorBracketMatch.background': 'accent 20',
  'editorBracketMatch.border': 'accent 60',
  'editorError.foreground': 'danger',
  'editorWarning.foreground': 'warning',
  'editorInfo.foreground': 'info',
  'editorLink.activeForeground': 'accent',
  'editorLightBulb.foreground': 'warning',
  'editorLightBulbAutoFix.foreground': 'accent',

  'editorWidget.background': 'surface-raised',
  'editorWidget.foreground': 'text-primary',
  'editorWidget.border': 'border-default',
  'editorHoverWidget.background': 'surface-raised',
  'editorHoverWidget.border': 'border-default',
  'editorHoverWidget.statusBarBackground': 'surface-subtle',
  'editorSuggestWidget.background': 'surface-raised',
  'editorSuggestWidget.border': 'border-default',
  'editorSuggestWidget.foreground': 'text-primary',
  'editorSuggestWidget.highlightForeground': 'accent',
  'editorSuggestWidget.focusHighlightForeground': 'accent',
  'editorSuggestWidget.selectedBackground': 'surface-selected',
  'editorSuggestWidget.selectedForeground': 'text-primary',
  'editorSuggestWidget.selectedIconForeground': 'text-primary',
  'symbolIcon.propertyForeground': 'accent',
  'symbolIcon.valueForeground': 'success',
  'symbolIcon.enumeratorMemberForeground': 'success',
  'symbolIcon.snippetForeground': 'dynamic',

  'list.hoverBackground': 'surface-hover',
  'list.hoverForeground': 'text-primary',
  'list.focusBackground': 'surface-selected',
  'list.focusForeground': 'text-primary',
  'list.activeSelectionBackground': 'surface-selected',
  'list.activeSelectionForeground': 'text-primary',
  'list.focusHighlightForeground': 'accent',
  'list.highlightForeground': 'accent',
  'quickInput.background': 'surface-raised',
  'quickInputList.focusBackground': 'surface-selected',
  'quickInputList.focusForeground': 'text-primary',
  'pickerGroup.foreground': 'text-tertiary',
  'pickerGroup.border': 'border-subtle',
  'keybindingLabel.background': 'surface-subtle',
  'keybindingLabel.foreground': 'text-secondary',
  'keybindingLabel.border': 'border-default',
  'keybindingLabel.bottomBorder': 'border-default',
  'menu.background': 'surface-raised',
  'menu.foreground': 'text-primary',
  'menu.border': 'border-default',
  'menu.separatorBackground': 'border-subtle',
  'menu.selectionBackground': 'surface-selected',
  'menu.selectionForeground': 'text-primary',
  'input.background': 'surface',
  'input.foreground': 'text-primary',
  'input.border': 'border-default',
  'input.placeholderForeground': 'text-tertiary',
  'inputOption.activeBackground': 'accent-bg-soft',
  'inputOption.activeForeground': 'accent',
  'inputOption.activeBorder': 'accent 60',
  'toolbar.hoverBackground': 'surface-hover',
  'textLink.foreground': 'accent',
  'textLink.activeForeground': 'accent',
  'textCodeBlock.background': 'surface-subtle',
  'scrollbarSlider.background': 'text-tertiary 40',
  'scrollbarSlider.hoverBackground': 'text-tertiary 70',
  'scrollbarSlider.activeBackground': 'text-tertiary 90',
  'scrollbar.shadow': 'text-primary 00',
  'widget.shadow': 'text-primary 00',

  'diffEditor.insertedLineBackground': 'success 0e',
  'diffEditor.insertedTextBackground': 'success 1a',
  'diffEditor.removedLineBackground': 'danger 0c',
  'diffEditor.removedTextBackground': 'danger 18',
  'diffEditorGutter.insertedLineBackground': 'success 24',
  'diffEditorGutter.removedLineBackground': 'danger 20',
  'diffEditor.diagonalFill': 'border-subtle',
  'diffEditor.border': 'border-default',
  'diffEditor.unchangedRegionBackground': 'surface-subtle',
  'diffEditor.unchangedRegionForeground': 'text-secondary',
  'diffEditor.unchangedRegionShadow': 'text-primary 00',
  'diffEditor.unchangedCodeBackground': 'text-primary 00',
}

/**
 * Monaco takes literal colours and can't follow a CSS variable, so each one is looked up here and
 * handed over as a value. The lookup happens on a short-lived element that carries the wanted
 * theme, whichever theme the page itself wears at that moment.
 */
function defineTheme(name: string, theme: Theme) {
  // The variables have other values inside an element of the other theme.
  const probe = document.createElement('div')
  // Becomes the attribute `data-theme`. It has to be there before the first colour is read.
  probe.dataset.theme = theme
  // An element outside the document has no computed style: every variable would read as an empty
  // string.
  document.body.append(probe)
  // This object is live: it answers at the time of each question, so the element must stay in the
  // page until the last colour has been read.
  const style = getComputedStyle(probe)
  // Turns an entry of the tables into a colour. With `--color-accent` at `#3366cc`, 'accent 38'
  // becomes `#3366cc38`, which is 56 of 255 or about 22 percent opaque, while plain 'accent' stays
  // `#3366cc`. The values of `codeColours` pass through here as well, so they follow the same
  // notation.
  const colour = (use: string) => {
    // Without a second word the alpha is empty and the variable's value stays as it is. An alpha
    // of `00` makes the colour invisible, which is how the table switches off shadows and the
    // border of the current line.
    const [variable, alpha = ''] = use.split(' ')
    // A variable's value can come with the white space of its declaration, which would end up in
    // the colour. Appending the alpha works for six-digit hex values only: behind `rgb(…)` or a
    // three-digit value the two digits would make no valid colour.
    return style.getPropertyValue(`--color-${variable}`).trim() + alpha
  }
  // Since nothing is inherited, a token class without a rule of its own or of a dotted prefix gets
  // the colour of the '' rule. The three transparent backgrounds stand behind the spread table, so
  // they win should the table ever name the same ids.
  editor.defineTheme(name, {
    base: theme === 'dark' ? 'vs-dark' : 'vs',
    // The base's own rules for single languages would win over ours.
    inherit: false,
    rules: Object.entries(tokens).map(([token, piece]) => ({
      token,
      foreground: colour(codeColours[piece]),
    })),
    colors: {
      ...Object.fromEntries(Object.entries(colours).map(([id, use]) => [id, colour(use)])),
      'editor.background': transparent,
      'editorGutter.background': transparent,
      'minimap.background': transparent,
    },
  })
  // Possible only now: all the colours above were read during the call, and none is looked up
  // later.
  probe.remove()
}

/**
 * Names that Monaco already knows, kept as long as the page lives. Nothing is taken out, so each
 * theme is read from the styles once.
 */
const defined = new Set<string>()

/** All editors of a page wear the same theme: the component knows only one at a time. */
export function applyEditorTheme(theme: Theme) {
  // For 'dark' this is `kr-transparent-dark`. The prefix keeps it apart from the built-in `vs` and
  // `vs-dark`, and Monaco accepts only letters, digits and hyphens in a theme's name.
  const name = `kr-transparent-${theme}`
  if (!defined.has(name)) {
    defineTheme(name, theme)
    // Noted after the definition, so that one that throws is tried again at the next call.
    defined.add(name)
  }
  // Must come after the definition, since Monaco falls back to its light theme for a name it
  // doesn't know.
  editor.setTheme(name)
}
