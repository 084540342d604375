/*
 * Shows the variable text editor side by side as an editable field, a field with a slow owner,
 * four overlay cells, a read-only field and a disabled one. The URL field shares its text with the
 * last two, so typing there shows how they follow a value from outside.
 */
import { useState } from 'react'
import { VariableTextEditor } from '../variable-text/variable-text-editor'
import { offered, useOwned } from './owned'

/**
 * 30 characters repeated 30 times make 900, enough to overflow a cell.
 */
const long = '{{baseUrl}} and a long value. '.repeat(30)

/** The text field in every state. */
export function Fields() {
  const [url, setUrl] = useOwned('{{baseUrl}}/pets/{{petId}}?token={{apiToken}}&trace={{missing}}')
  const field = { variant: 'field', variables: offered } as const
  return (
    <div className="preview-fields">
      <VariableTextEditor {...field} value={url} onChange={setUrl} ariaLabel="URL" />
      <SlowOwner />
      {[1, 2, 3, 4].map((row) => (
        <Cell key={row} name={`Cell ${row}`} text={row === 2 ? long : `Row ${row}`} />
      ))}
      <VariableTextEditor {...field} value={url} readOnly ariaLabel="Read only" />
      <VariableTextEditor {...field} value={url} disabled ariaLabel="Disabled" />
    </div>
  )
}

function SlowOwner() {
  const [text, setText] = useState('')
  return (
    <VariableTextEditor
      variant="field"
      value={text}
      onChange={(typed) => {
        // The list doesn't exist before the first edit, hence the fallback to an empty one.
        globalThis.heard = [...(globalThis.heard ?? []), typed]
        // Each edit has a timer of its own. Typing "ab" quickly reports "a" and "ab" at once, but
        // `value` passes through both only 300 ms later, so the editor meets outdated values while
        // someone types.
        setTimeout(() => setText(typed), 300)
      }}
      ariaLabel="Slow owner"
      placeholder="An owner that answers late"
    />
  )
}

function Cell({ name, text }: { name: string; text: string }) {
  // `text` is only the starting value; a later change of the prop wouldn't reach the cell.
  const [value, setValue] = useState(text)
  return (
    <VariableTextEditor
      variant="field"
      value={value}
      onChange={setValue}
      variables={offered}
      allowLineBreaks
      expansionMode="overlay"
      minHeight={28}
      ariaLabel={name}
    />
  )
}
