/*
 * Draws a labelled choice of server addresses and reports a pick through `onChange`; the choice
 * itself is kept by the caller.
 */
import { useId } from 'react'
import { NativeSelect } from '../ui-kit/native-select'
import { useText } from './localization'

interface ServerSelectorProps {
  urls: string[]
  value: string
  onChange: (url: string) => void
}

export function ServerSelector({ urls, value, onChange }: ServerSelectorProps) {
  const text = useText()
  const id = useId()
  // The hooks stand above this exit, as React needs the same hooks on each render.
  if (urls.length === 0) return null
  return (
    <div className="kre-oas-server">
      <label htmlFor={id}>{text('Server')}</label>
      <NativeSelect
        id={id}
        fluid
        size="xs"
        aria-label={text('Server URL')}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      >
        {[...new Set(urls)].map((url) => (
          <option key={url}>{url}</option>
        ))}
      </NativeSelect>
    </div>
  )
}
