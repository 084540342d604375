/*
 * Edits a database design without holding it: each change makes a new design and goes up through
 * `onChange`, and the result comes back as the `design` prop. The table fields send functions from
 * design to design, which are applied here, either to the current design or, for names, to the one
 * kept when naming began. The link builder keeps only the two chosen places and the last problem
 * in its own state. It loses both when the number of tables changes, since that number is its key.
 */
import { useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Plus } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import type { DatabaseDesign } from '../core/design/database-design'
import { type LinkProblem, withLinkTable, withNewTable } from '../core/design/edit-design'
import { type Edit, TableFields } from './table-fields'
import './design-table-editor.css'

interface DesignTableEditorProps {
  /**
   * The whole design as it stands; the parent has to pass back what `onChange` reports, or the
   * fields keep showing the old values.
   */
  design: DatabaseDesign
  disabled: boolean
  onChange: (design: DatabaseDesign) => void
}

/** The tables of a draft, to be changed by hand. */
export function DesignTableEditor({ design, disabled, onChange }: DesignTableEditorProps) {
  const { t } = useTranslation()
  const listId = useId()
  // The design that renames start from. Going from `cat` to `dogs`, the steps `d`, `do`, `dog` and
  // `dogs` are each applied to the design that still says `cat`, not to the result of the step
  // before.
  const beforeName = useRef(design)
  const callbacks = useSteadyCallbacks({
    edit: (change: Edit) => onChange(change(design)),
    // Has to run before the first `rename` of a field: until then the ref holds an older design,
    // and renaming from that would drop the edits made since.
    beginName: () => {
      beforeName.current = design
    },
    // A name that passes that of another table while it is typed would lose what points to it.
    rename: (change: Edit) => onChange(change(beforeName.current)),
  })
  // The names as one string, which compares by content. Editing a column leaves it equal, so the
  // memo below hands out the same array although `design` is a new object.
  const allNames = JSON.stringify(design.tables.map(({ name }) => name))
  // Two tables may share a name while one is being typed; the set lists it once.
  const names = useMemo((): string[] => [...new Set<string>(JSON.parse(allNames))], [allNames])

  return (
    <div className="kr-design-editor">
      {design.tables.length > 1 && (
        <LinkBuilder
          // Where a table has gone, others have moved up.
          key={design.tables.length}
          design={design}
          disabled={disabled}
          onChange={onChange}
        />
      )}
      {design.tables.map((table, index) => (
        <TableFields
          // Names change while they are typed.
          key={index}
          {...callbacks}
          table={table}
          index={index}
          names={names}
          radioGroup={`${listId}${index}`}
          disabled={disabled}
        />
      ))}
      <Button leadingIcon={<Plus />} disabled={disabled} onClick={() => onChange(withNewTable(design))}>
        {t('database.design.addTable')}
      </Button>
    </div>
  )
}

/** Makes the table that joins two others. */
function LinkBuilder({ design, disabled, onChange }: DesignTableEditorProps) {
  const { t } = useTranslation()
  // Places in `design.tables`, with -1 for nothing chosen: it matches no table, so the lookup
  // below gives undefined.
  const [places, setPlaces] = useState([-1, -1])
  const [problem, setProblem] = useState<LinkProblem>()
  // Tables keep their places when they get other names.
  const [first, second] = places.map((place) => design.tables[place])
  // The button is disabled until both tables are found, which is why neither is checked here.
  const add = () => {
    const linked = withLinkTable(design, first!, second!)
    // A string is the code of a problem and doubles as the end of its text key; anything else is
    // the changed design.
    if (typeof linked === 'string') return setProblem(linked)
    onChange(linked)
  }
  return (
    <fieldset className="kr-design-link" disabled={disabled}>
      <legend>{t('database.design.linkTitle')}</legend>
      <p>{t('database.design.linkHint')}</p>
      {(['linkFirst', 'linkSecond'] as const).map((label, side) => (
        <NativeSelect
          key={label}
          size="xs"
          aria-label={t(`database.design.${label}`)}
          value={design.tables[places[side]!] ? places[side] : -1}
          onChange={(event) => {
            // Option values arrive as strings, hence `Number`. `with` returns a copy, so React
            // sees a new array.
            setPlaces(places.with(side, Number(event.target.value)))
            // The problem was about the pair chosen before.
            setProblem(undefined)
          }}
        >
          <option value={-1}>{t(`database.design.${label}`)}</option>
          {design.tables.map(({ name }, place) => (
            <option key={place} value={place}>
              {name}
            </option>
          ))}
        </NativeSelect>
      ))}
      <Button size="xs" disabled={disabled || !first || !second} onClick={add}>
        {t('database.design.linkAdd')}
      </Button>
      {problem && <strong role="alert">{t(`database.design.${problem}`)}</strong>}
    </fieldset>
  )
}
