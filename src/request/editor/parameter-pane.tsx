/*
 * Shows the parameters of one tab: those of the path as separate fields, the others as table rows,
 * with notices below on problems and credentials. It receives the parameters of all locations and
 * filters them through locationsOf, so each change is merged back into the full list before it
 * goes to the owner. Values live apart from the parameters under keys derived from them, so a
 * change that alters a key must move the value as well.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { Notice } from '../../ui-kit/notice'
import type { ParameterIssue } from '../model/parameter-issues'
import type { RequestTab } from '../model/request-tabs'
import { type ParameterValues, parameterKeys } from '../model/saved-debug-request'
import { holdsCredentials } from '../model/without-credentials'
import { ParametersTable } from '../parameters/parameters-table'
import { useServerVariables } from '../use-server-variables'
import './parameter-pane.css'
import { PathParameters } from './path-parameters'

/** The parameters that each tab shows. */
export const locationsOf: Partial<Record<RequestTab, readonly string[]>> = {
  Params: ['path', 'query', 'querystring'],
  Headers: ['header'],
  Cookies: ['cookie'],
}

export interface ParameterPaneProps {
  tab: 'Params' | 'Headers' | 'Cookies'
  protocol: Protocol
  url?: string
  serverId: string
  document?: OpenApiDocument
  readOnly: boolean
  parameters: readonly Parameter[]
  onParametersChange: (parameters: Parameter[]) => void
  values: ParameterValues
  onValuesChange: (values: ParameterValues) => void
  /** Of all parameters. */
  issues: readonly ParameterIssue[]
  /** What is wrong without being a row. */
  slips: readonly string[]
}

export function ParameterPane({
  tab,
  protocol,
  url,
  serverId,
  document,
  readOnly,
  parameters,
  onParametersChange,
  values,
  onValuesChange,
  issues,
  slips,
}: ParameterPaneProps) {
  const { t } = useTranslation()
  const variables = useServerVariables(serverId)
  // A parameter without a location matches no tab and is not shown, though changes made here keep
  // it in the list.
  const shown = parameters.filter((parameter) => locationsOf[tab]!.includes(parameter.in ?? ''))
  const ofPath = shown.filter((parameter) => parameter.in === 'path')
  // Filtering makes a new array on every render. The table keeps getting the earlier one while the
  // rows are the same objects.
  const rows = useSameList(shown.filter((parameter) => parameter.in !== 'path'))
  const rowKeys = parameterKeys(rows)
  // Those of the path say below their field what is wrong.
  const others = [...issues.filter(({ key }) => rowKeys.includes(key)).map(({ line }) => line), ...slips]
  // With several issues for one key, the last line wins here, while the notice below the table
  // lists them all.
  const problems = useMemo(() => new Map(issues.map(({ key, line }) => [key, line])), [issues])
  // Browsers cannot set headers of their own on a WebSocket. Without the session interface on
  // window the rows can be read but not edited.
  const isRefused = tab === 'Headers' && protocol === 'websocket' && !window.sessionApi

  // Finds the parameter by identity, so the caller must pass the very object from the list and not
  // a copy.
  function changeOfPath(parameter: Parameter, changed: Parameter) {
    onParametersChange(parameters.map((each) => (each === parameter ? changed : each)))
    // Its value goes along.
    const [from, to] = [parameter, changed].map((each) => parameterKeys([each])[0]!)
    // Takes the entry out from under its old key. Renaming id to userId moves the value and leaves
    // nothing behind under id; an entry already held by userId is replaced.
    const { [from!]: value, ...others } = values
    if (value && from !== to) onValuesChange({ ...others, [to!]: value })
  }

  // The table hands back its own rows only, so they are put behind all other parameters. From
  // query a and header b, an edit in Params gives b, then a.
  return (
    <div className="kr-parameter-pane">
      {isRefused && <Notice variant="warning">{t('debug.wsDesktopNotice')}</Notice>}
      {ofPath.length > 0 && (
        <>
          <Heading
            title={t('request.parameters.path')}
            count={ofPath.length}
            hint={t('request.parameters.pathHint')}
          />
          <PathParameters
            parameters={ofPath}
            url={url}
            document={document}
            variables={variables}
            problems={problems}
            readOnly={readOnly}
            onChange={changeOfPath}
            values={values}
            onValuesChange={onValuesChange}
          />
        </>
      )}
      {tab === 'Params' && (
        <Heading
          title={t('request.parameters.query')}
          count={rows.length}
          hint={t('request.parameters.queryHint')}
        />
      )}
      <ParametersTable
        mode="request"
        parameters={rows}
        onChange={(next) =>
          onParametersChange([...parameters.filter((each) => !rows.includes(each)), ...next])
        }
        values={values}
        onValuesChange={onValuesChange}
        autoAppendLocation={{ Params: 'query', Headers: 'header', Cookies: 'cookie' }[tab]}
        document={document}
        variables={variables}
        problems={problems}
        readOnly={readOnly || isRefused}
      />
      {/* Below: it comes and goes while somebody types, and must not move what they type in. */}
      {others.length > 0 && (
        <Notice variant="warning">
          <ul>
            {others.map((line, place) => (
              <li key={place}>{line}</li>
            ))}
          </ul>
        </Notice>
      )}
      {holdsCredentials({ values: typedInto(shown, values) }) && (
        <Notice>{t('auth.sessionCredentials')}</Notice>
      )}
    </div>
  )
}

/**
 * Leaves out empty values and those of other tabs, so the notice on credentials appears just where
 * something was typed.
 */
function typedInto(parameters: readonly Parameter[], values: ParameterValues): ParameterValues {
  const keys = parameterKeys(parameters)
  return Object.fromEntries(Object.entries(values).filter(([key, { value }]) => value && keys.includes(key)))
}

function Heading({ title, count, hint }: { title: string; count: number; hint: string }) {
  return (
    <header>
      <h3>
        {title} <small>{count}</small>
      </h3>
      <p>{hint}</p>
    </header>
  )
}

/** The same list as before while it holds the same. */
function useSameList<Item>(list: readonly Item[]): readonly Item[] {
  const [known, setKnown] = useState(list)
  // Items are compared by identity and place: a row replaced by a changed copy makes a new list,
  // while a fresh array of the same rows does not.
  if (
    known === list ||
    (known.length === list.length && known.every((item, place) => item === list[place]))
  ) {
    return known
  }
  // Renders again at once. The next array holds the same items, so the test above succeeds and the
  // loop ends.
  setKnown(list)
  return list
}
