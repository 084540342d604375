import { Tooltip } from '@ark-ui/react/tooltip'
import { createPortal } from 'react-dom'
import { TriangleAlert } from '../../ui-kit/icons'

/** A sign that something is wrong; what, it says when asked. */
export const ErrorHint = ({ text }: { text: string | undefined }) =>
  text && (
    <Tooltip.Root openDelay={150} closeDelay={100} positioning={{ strategy: 'fixed' }}>
      <Tooltip.Trigger type="button" className="kr-query-hint" aria-label={text}>
        <TriangleAlert aria-hidden="true" />
      </Tooltip.Trigger>
      {createPortal(
        <Tooltip.Positioner>
          <Tooltip.Content className="kr-menu-surface kr-query-hint-text">{text}</Tooltip.Content>
        </Tooltip.Positioner>,
        document.body,
      )}
    </Tooltip.Root>
  )
