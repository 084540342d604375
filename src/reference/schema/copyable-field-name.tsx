import { useCopy } from '../../ui-kit/use-copy'
import { useText } from '../localization'

export function CopyableFieldName({ name }: { name: string }) {
  const text = useText()
  const { outcome, copy } = useCopy(1500)
  return (
    <button
      type="button"
      // A long way through the fields of a schema, for a text that can be selected as well.
      tabIndex={-1}
      className={`kre-oas-field-name${outcome === 'copied' ? ' kre-oas-field-name-copied' : ''}`}
      title={text('Click to copy')}
      onClick={() => copy(name)}
    >
      <code>{name}</code>
      {outcome !== 'idle' && (
        <span role="status" className="kre-oas-tooltip">
          {text(outcome === 'copied' ? 'Copied!' : 'Failed')}
        </span>
      )}
    </button>
  )
}
