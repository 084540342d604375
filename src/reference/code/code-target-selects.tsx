/*
 * Two dropdowns let the reader pick the language and the HTTP client for code examples. Neither
 * keeps state of its own: both read the current choice from the shared code preferences and hand a
 * new one straight back to them. The language options are built once, when the module loads, while
 * the client options are mapped anew on each render from the clients the preferences currently
 * offer.
 */
import { clientLabel } from '../../snippets/client-code'
import { Select } from '../../ui-kit/select'
import { useText } from '../localization'
import { languageGroups, useCodePreferences } from './code-preferences'

/** What stands for a language where there is no room for its name, and its colour. */
const marks: Record<string, [letters: string, color: string]> = {
  c: ['C', '--color-info'],
  csharp: ['C#', '--color-dynamic'],
  clojure: ['λ', '--color-success'],
  dart: ['Da', '--color-teal'],
  fsharp: ['F#', '--color-dynamic'],
  go: ['Go', '--color-teal'],
  http: ['H', '--color-text-secondary'],
  java: ['Jv', '--color-danger'],
  javascript: ['JS', '--color-warning'],
  kotlin: ['Kt', '--color-dynamic'],
  node: ['No', '--color-success'],
  objc: ['C', '--color-info'],
  ocaml: ['Oc', '--color-warning'],
  php: ['Ph', '--color-dynamic'],
  powershell: ['>_', '--color-info'],
  python: ['Py', '--color-info'],
  r: ['R', '--color-info'],
  ruby: ['Rb', '--color-danger'],
  rust: ['Rs', '--color-warning'],
  shell: ['>_', '--color-text-secondary'],
  swift: ['Sw', '--color-warning'],
}

function LanguageMark({ language }: { language: string }) {
  // A language without an entry in the table gets braces in the secondary text colour, so a group
  // added to the preferences alone still renders with a mark.
  const [letters, color] = marks[language] ?? ['{}', '--color-text-secondary']
  return (
    <span dir="ltr" className="kre-oas-language-mark" style={{ color: `var(${color})` }}>
      {letters}
    </span>
  )
}

/**
 * Built outside the components, as the groups are fixed at import; the labels are therefore not
 * passed through `useText`.
 */
const languages = languageGroups.map(({ language, label }) => ({
  value: language,
  label,
  icon: <LanguageMark language={language} />,
}))

interface TargetSelectProps {
  fluid?: boolean
}

export function LanguageSelect({ fluid }: TargetSelectProps) {
  const text = useText()
  const { language, chooseLanguage } = useCodePreferences()
  return (
    <Select
      size="xs"
      fluid={fluid}
      ariaLabel={text('Code language')}
      leadingIcon={<LanguageMark language={language} />}
      value={language}
      options={languages}
      onValueChange={chooseLanguage}
    />
  )
}

export function ClientSelect({ fluid }: TargetSelectProps) {
  const text = useText()
  const { client, clients, chooseClient } = useCodePreferences()
  return (
    <Select
      size="xs"
      fluid={fluid}
      ariaLabel={text('HTTP client')}
      value={client}
      options={clients.map((name) => ({ value: name, label: clientLabel(name) }))}
      onValueChange={chooseClient}
    />
  )
}
