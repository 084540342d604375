/*
 * Shows the controls for input in their sizes, variants and states, each with its own accessible
 * name. Some are controlled by the three states of this component, and a few share one state, so a
 * change in one of them shows in its neighbours as well. The others get a default value or none,
 * and this code does not follow what is typed or chosen in them.
 */
import { useState } from 'react'
import { Checkbox } from '../../checkbox'
import { Combobox } from '../../combobox'
import { Globe, Moon, Server, Sun } from '../../icons'
import { LinesInput } from '../../lines-input'
import { NativeSelect } from '../../native-select'
import { SegmentedControl } from '../../segmented-control'
import { Select } from '../../select'
import { Switch } from '../../switch'
import { TextArea } from '../../text-area'
import { TextInput } from '../../text-input'
import { Specimen } from '../specimen'

/**
 * Shared by all the selects below. Between them the entries cover an option without an icon, one
 * with a badge and one that is disabled. The list stands outside the component, so a render does
 * not build its icons anew.
 */
const environments = [
  { value: '', label: 'No environment' },
  { value: 'local', label: 'Local', icon: <Server /> },
  { value: 'staging', label: 'Staging', icon: <Globe />, badge: 'Beta' },
  { value: 'production', label: 'Production', icon: <Globe /> },
  { value: 'retired', label: 'Retired', icon: <Globe />, disabled: true },
]

/**
 * The switches for redirects have a fixed `checked` and no handler, so their value stays as
 * written here. The two for certificates are a pair: both read and set `strict`. The Combobox
 * takes plain strings as options, where the selects and segments take objects with a value and a
 * label.
 */
export default function Fields() {
  // Must be the value of one of the environments for a select to find its option; 'staging' is the
  // one with the badge, so the badge is there from the start.
  const [environment, setEnvironment] = useState('staging')
  const [strict, setStrict] = useState(true)
  // Holds whatever text the Combobox reports. Its type is string and not a union of the three
  // suggestions, so other text fits too.
  const [contentType, setContentType] = useState('application/json')
  // The props that the selects have in common. Each select spreads them first and puts its own
  // after them, and in JSX the later prop wins. So the select named 'Nothing chosen' gets the
  // value 'gone' in place of `environment`; no option has that value, which leaves its placeholder
  // to show. It still carries the shared handler, so a choice made there changes the other selects
  // but not its own value.
  const select = { options: environments, value: environment, onValueChange: setEnvironment }
  return (
    <>
      <Specimen title="Text">
        <TextInput aria-label="Server address" placeholder="https://api.example.com" style={{ width: 240 }} />
        <TextInput aria-label="Title" defaultValue="Pet store" style={{ width: 160 }} />
        <TextInput aria-label="Port" size="xs" defaultValue="8080" style={{ width: 72 }} />
        <TextInput aria-label="Time-out" aria-invalid defaultValue="-1" style={{ width: 72 }} />
        <TextInput aria-label="Identifier" readOnly defaultValue="read only" style={{ width: 110 }} />
        <TextInput aria-label="Proxy" disabled defaultValue="disabled" style={{ width: 110 }} />
      </Specimen>
      <Specimen title="Several lines">
        <TextArea
          aria-label="Description"
          rows={3}
          defaultValue={'Lists the pets of a shop.\nThe answer is sorted by name.'}
          style={{ width: 360 }}
        />
        <TextArea aria-label="Notes" rows={3} placeholder="Notes" disabled style={{ width: 240 }} />
        <LinesInput aria-label="Purpose" defaultValue={'As high\nas its text'} style={{ width: 160 }} />
        <LinesInput aria-label="Example" size="xs" defaultValue="one line" style={{ width: 120 }} />
      </Specimen>
      <Specimen title="Select">
        <Select {...select} ariaLabel="Environment" />
        <Select {...select} ariaLabel="Environment (small)" size="xs" leadingIcon={<Globe />} />
        <Select {...select} ariaLabel="Environment (ghost)" variant="ghost" />
        <Select {...select} ariaLabel="Environment (icon)" variant="ghost" iconOnly leadingIcon={<Globe />} />
        <Select {...select} ariaLabel="Nothing chosen" value="gone" placeholder="Choose an environment" />
        <Select {...select} ariaLabel="Environment (disabled)" disabled />
      </Specimen>
      <Specimen title="Text with suggestions">
        <Combobox
          label="Content type"
          value={contentType}
          onValueChange={setContentType}
          options={['application/json', 'application/xml', 'text/plain']}
        />
      </Specimen>
      <Specimen title="Native select">
        <NativeSelect aria-label="Method" defaultValue="POST">
          <option>GET</option>
          <option>POST</option>
        </NativeSelect>
        <NativeSelect aria-label="Method (small)" size="xs">
          <option>GET</option>
          <option>POST</option>
        </NativeSelect>
        <NativeSelect aria-label="Method (disabled)" disabled>
          <option>GET</option>
        </NativeSelect>
      </Specimen>
      <Specimen title="Segments">
        <SegmentedControl
          ariaLabel="Body format"
          options={[
            { value: 'json', label: 'JSON' },
            { value: 'form', label: 'Form' },
            { value: 'binary', label: 'Binary', disabled: true },
            { value: 'text', label: 'Text' },
          ]}
        />
        <SegmentedControl
          ariaLabel="Colours"
          size="sm"
          defaultValue="dark"
          options={[
            { value: 'light', label: 'Light', icon: <Sun /> },
            { value: 'dark', label: 'Dark', icon: <Moon /> },
          ]}
        />
        <SegmentedControl
          ariaLabel="View (disabled)"
          disabled
          options={[
            { value: 'tree', label: 'Tree' },
            { value: 'text', label: 'Text' },
          ]}
        />
      </Specimen>
      <Specimen title="Switches and boxes">
        <Switch label="Check certificates" checked={strict} onChange={setStrict} />
        <Switch label="Check certificates (small)" size="xs" checked={strict} onChange={setStrict} />
        <Switch label="Follow redirects" checked={false} />
        <Switch label="Follow redirects (disabled)" checked disabled />
        <Checkbox aria-label="Send header" defaultChecked />
        <Checkbox aria-label="Send cookie" />
        <Checkbox aria-label="Send body (disabled)" defaultChecked disabled />
      </Specimen>
    </>
  )
}
