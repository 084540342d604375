import { OperationRef } from '../../request/operation-ref'

/** A step by what it calls. */
export const PlanStepHeading = ({ value, name }: { value: string; name?: string }) => (
  <h3>
    <OperationRef value={value} />
    {name && name !== value && <small>{name}</small>}
  </h3>
)
