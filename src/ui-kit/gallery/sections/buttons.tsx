/*
 * Lays out the buttons and icon buttons by size, variant and state, so that they can be compared
 * side by side. The rows come from two lists of variants, and a variant added to a list appears in
 * each row that is mapped from it. Apart from one toggle the specimens hold no state, and their
 * clicks do nothing here.
 */
import { useState } from 'react'
import { Button } from '../../button'
import { IconButton } from '../../icon-button'
import { Download, Pin, Play, Plus, RefreshCw, Trash2 } from '../../icons'
import { Spinner } from '../../spinner'
import { Toolbar } from '../../toolbar'
import { Specimen } from '../specimen'

/**
 * `as const` keeps the literal names; a plain array would widen them to string, which a prop that
 * takes certain names refuses. The labels are made from the same names: 'secondary' becomes
 * 'Secondary'. The order here is the order on the page.
 */
const variants = ['secondary', 'primary', 'ghost', 'danger'] as const
/**
 * The same four names as above, but with ghost first.
 */
const iconVariants = ['ghost', 'secondary', 'primary', 'danger'] as const

export default function Buttons() {
  // Starts as true, so the page opens with the pressed look. `aria-pressed` and `active` both read
  // this value, which keeps what is announced and what is drawn in step.
  const [pinned, setPinned] = useState(true)
  return (
    <>
      {(['sm', 'xs'] as const).map((size) => (
        <Specimen key={size} title={size === 'sm' ? 'Small' : 'Extra small'}>
          {variants.map((variant) => (
            <Button key={variant} variant={variant} size={size}>
              {variant[0]!.toUpperCase() + variant.slice(1)}
            </Button>
          ))}
        </Specimen>
      ))}
      <Specimen title="With an icon">
        <Button variant="primary" leadingIcon={<Play />}>
          Send request
        </Button>
        <Button leadingIcon={<Plus />}>New request</Button>
        <Button variant="ghost" size="xs" leadingIcon={<RefreshCw />}>
          Refresh
        </Button>
        <Button variant="danger" size="xs" leadingIcon={<Trash2 />}>
          Delete
        </Button>
      </Specimen>
      <Specimen title="Busy">
        {variants.map((variant) => (
          <Button key={variant} variant={variant} loading leadingIcon={<Download />}>
            Saving
          </Button>
        ))}
        <Spinner />
        <Spinner size="lg" />
      </Specimen>
      <Specimen title="Disabled">
        {variants.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            {variant[0]!.toUpperCase() + variant.slice(1)}
          </Button>
        ))}
      </Specimen>
      <Specimen title="One stop of the Tab key">
        <Toolbar aria-label="Request">
          <IconButton icon={<Download />} label="Download" />
          <Button size="xs">Rename</Button>
          <IconButton icon={<Trash2 />} label="Delete" />
        </Toolbar>
      </Specimen>
      <Specimen title="Icon buttons">
        {iconVariants.map((variant) => (
          <IconButton
            key={variant}
            variant={variant}
            size="sm"
            icon={<RefreshCw />}
            label={`Refresh (${variant})`}
          />
        ))}
        {iconVariants.map((variant) => (
          <IconButton
            key={variant}
            variant={variant}
            icon={<RefreshCw />}
            label={`Refresh (small ${variant})`}
          />
        ))}
        <IconButton
          icon={<Pin />}
          label="Pin"
          aria-pressed={pinned}
          active={pinned}
          onClick={() => setPinned(!pinned)}
        />
        <IconButton icon={<Pin />} label="Pin (busy)" loading />
        <IconButton icon={<Pin />} label="Pin (disabled)" disabled />
      </Specimen>
    </>
  )
}
