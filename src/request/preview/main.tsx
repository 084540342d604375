// The builders' page: the editors of a request at work. Run `npx vite` and open /request-preview.html#fields.
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { useVariablesStore } from '../../documents/variables/variables-store'
import '../../locales/i18n'
import { ScenePage } from '../../ui-kit/gallery/scene-page'
import { AuthPanel } from '../auth-panel/auth-panel'
import type { AuthConfig } from '../model/auth/auth-config'
import type { ParameterValues } from '../model/saved-debug-request'
import { ParametersTable } from '../parameters/parameters-table'
import { Fields } from './fields'
import { offered, useOwned } from './owned'
import './preview.css'
import { manyParameters, petParameters, variables } from './samples'
import { WholeRequest } from './whole-request'

// Runs while the module loads, before `render` below, so the first render of an editor already
// finds the variables in the store.
useVariablesStore.setState({ variables })

function Parameters({ count = 0 }) {
  // A count of 0 is falsy and selects the pet parameters. The count matters on the first render
  // only.
  const [parameters, setParameters] = useState(count ? manyParameters(count) : petParameters)
  const [values, setValues] = useState<ParameterValues>({})
  // Written by hand because there are two states to publish: two `useOwned` calls would overwrite
  // each other's `globalThis.owned`.
  globalThis.owned = { parameters, values }
  return (
    <div className="preview-pane">
      <ParametersTable
        mode="request"
        parameters={parameters}
        onChange={setParameters}
        values={values}
        onValuesChange={setValues}
        autoAppendLocation="query"
        variables={offered}
      />
    </div>
  )
}

function Design() {
  // Design mode needs no `values` state, as a value is stored in the parameter itself as its
  // example.
  const [parameters, setParameters] = useOwned(petParameters)
  return (
    <div className="preview-pane">
      <ParametersTable
        mode="design"
        parameters={parameters}
        onChange={setParameters}
        variables={offered}
        showType
        showRequired
        showDescription
      />
    </div>
  )
}

function Auth() {
  const [auth, setAuth] = useOwned<AuthConfig>({ type: 'oauth2' })
  return <AuthPanel value={auth} onChange={setAuth} />
}

/**
 * The keys serve twice, as the scene names offered by the page and as the names accepted in the
 * address hash.
 */
const scenes: Record<string, () => ReactNode> = {
  request: () => <WholeRequest />,
  websocket: () => <WholeRequest protocol="websocket" />,
  grpc: () => <WholeRequest protocol="grpc" />,
  fields: () => <Fields />,
  parameters: () => <Parameters />,
  // The same table as above with 200 generated rows, for watching how it copes with a long list.
  many: () => <Parameters count={200} />,
  design: () => <Design />,
  auth: () => <Auth />,
}

/**
 * The `key` on `Scene` remounts it at each switch. Without it, `parameters` and `many` could share
 * one `Parameters` instance, and its state would keep the list of the scene shown first.
 */
function Preview() {
  // `#fields` becomes `fields`, and an address without a hash opens `request`. The hash is read
  // once, on the first render.
  const [scene, setScene] = useState(() => location.hash.slice(1) || 'request')
  return (
    <ScenePage scenes={Object.keys(scenes)} scene={scene} onSceneChange={setScene}>
      <Scene key={scene} name={scene} />
    </ScenePage>
  )
}

/**
 * A name that isn't in the table, such as a mistyped hash, yields undefined and leaves the page
 * without a scene.
 */
const Scene = ({ name }: { name: string }) => scenes[name]?.()

// The page has to contain an element with the id `root`; the `!` only silences the type check.
createRoot(document.getElementById('root')!).render(<Preview />)
