/**
 * Shows a method in capitals, shortened in the tree where a short form exists.
 */
const colored = new Set(['get', 'post', 'put', 'patch', 'delete', 'head', 'options', 'trace'])
const short: Record<string, string> = {
  DELETE: 'DEL',
  OPTIONS: 'OPT',
  PATCH: 'PAT',
  CONNECT: 'CON',
  TRACE: 'TRC',
}

export function MethodLabel({ method, inTree = false }: { method: string; inTree?: boolean }) {
  const name = method.toUpperCase()
  // The colour is looked up by the method as given, so it takes lower case: "get".
  const className = [
    'kre-oas-method-label',
    colored.has(method) && `kre-oas-method-${method}`,
    inTree && 'kre-oas-tree-method',
  ]
  return <span className={className.filter(Boolean).join(' ')}>{(inTree && short[name]) || name}</span>
}
