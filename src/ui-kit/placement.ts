type Side = 'top' | 'right' | 'bottom' | 'left'

/** Where a floating panel stands beside what opened it. */
export type Placement = Side | `${Side}-start` | `${Side}-end`
