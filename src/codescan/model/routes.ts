import { formatOperationRef } from '../../openapi/operation-ref'
import type { SidecarRoute } from './records'

type Route = Pick<SidecarRoute, 'method' | 'path'>

/** "GET /pets" */
export const referenceOf = ({ method, path }: Route): string => formatOperationRef(method, path)

const { compare } = new Intl.Collator()

/** As people look for them: by path, whatever order the code has. */
export const inPathOrder = <Each extends Route>(routes: readonly Each[]): Each[] =>
  routes.toSorted((one, other) => compare(one.path, other.path) || compare(one.method, other.method))
