/*
 * Shows a card with a program that calls the operation and, if responses are documented, a second
 * one with example bodies. The request card feeds the reader's language, client and sign-in choice
 * to requestProgram, unless grpcAgentCall supplies the text, and shows either code or the reason
 * why there is none. The response card goes from status to examples to one body. Both hand their
 * text to CodeSample, which scrolls to the line worth seeing first.
 */
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { signInWays } from '../../openapi/reading/sign-in'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { Select } from '../../ui-kit/select'
import { useExactDigits } from '../exact-digits'
import { useText } from '../localization'
import type { ReferenceOperation } from '../model/operations'
import { grpcAgentCall, requestProgram } from '../model/request-example'
import { responseExamples } from '../model/response-examples'
import { compareStatus, statusKind } from '../model/response-status'
import { useViewedDocument } from '../viewed-document'
import { callLine } from './call-line'
import { useCodePreferences } from './code-preferences'
import { ClientSelect, LanguageSelect } from './code-target-selects'
import { CopyCodeButton } from './copy-code-button'
import { HighlightedCode } from './highlighted-code'
import './code.css'

interface CodeExamplesProps {
  operation: ReferenceOperation
  serverUrl: string
}

/** How a program calls the operation, and what it gets back. */
export const CodeExamples = (props: CodeExamplesProps) => (
  <div className="kre-oas-code-examples">
    <RequestExample {...props} />
    {props.operation.responses.size > 0 && <ResponseExample operation={props.operation} />}
  </div>
)

function RequestExample({ operation, serverUrl }: CodeExamplesProps) {
  const text = useText()
  const document = useViewedDocument()
  const exact = useExactDigits()
  const { language, client } = useCodePreferences()
  // An index into ways, which also goes to requestProgram.
  const [signIn, setSignIn] = useState(0)
  // Incoming operations offer no ways to sign in, and a way that names nothing is left out. Each
  // remaining way may combine several names, which the menu joins with " + ".
  const ways = useMemo(
    () =>
      operation.isIncoming
        ? []
        : signInWays(document, { operation: operation.raw }).filter(({ length }) => length > 0),
    [document, operation],
  )
  // If this is defined it takes precedence: the language and client menus, the sign-in menu and
  // any problem of the generated program are passed over, and the text is highlighted as JSON.
  const agentCall = grpcAgentCall(operation, serverUrl)
  // The result holds either code or a problem, hence the "in" checks below. It is kept until an
  // input changes, so other renders don't generate the program again.
  const program = useMemo(
    () => requestProgram(document, operation, serverUrl, { language, client, signIn }),
    [document, operation, serverUrl, language, client, signIn],
  )
  const problem = agentCall === undefined && 'problem' in program ? program.problem : undefined
  // The digits are settled before the text is copied, shown or searched by callLine, so all three
  // work on the same string.
  const code = exact(agentCall ?? ('code' in program ? program.code : ''))
  // A problem takes the place of the code and removes the copy button with it. The sign-in menu
  // needs at least two ways to choose from.
  return (
    <div className="kre-oas-code-card">
      <header>
        {agentCall === undefined ? (
          <>
            <LanguageSelect />
            <ClientSelect />
          </>
        ) : (
          <span>{text('gRPC · ProtoJSON request · use a native gRPC client')}</span>
        )}
        {problem === undefined && <CopyCodeButton code={code} />}
      </header>
      {agentCall === undefined && ways.length > 1 && (
        <Select
          size="xs"
          fluid
          ariaLabel={text('Authentication')}
          value={String(signIn)}
          options={ways.map((names, way) => ({
            value: String(way),
            label: names.map(({ name }) => name).join(' + '),
          }))}
          onValueChange={(way) => setSignIn(Number(way))}
        />
      )}
      {problem === undefined ? (
        <CodeSample
          code={code}
          language={agentCall === undefined ? language : 'json'}
          firstLine={callLine(code)}
        />
      ) : (
        <p className="kre-oas-muted">{text(problem)}</p>
      )}
    </div>
  )
}

/**
 * Needs at least one response, because the first status is read without a check; CodeExamples
 * renders it only then.
 */
function ResponseExample({ operation: { responses } }: Pick<CodeExamplesProps, 'operation'>) {
  const text = useText()
  const document = useViewedDocument()
  // The keys are copied into an array before sorting, which leaves the map's own order alone. The
  // first code after sorting is the one shown at the start.
  const codes = useMemo(() => [...responses.keys()].sort(compareStatus), [responses])
  const exact = useExactDigits()
  // The choice remembers which responses it was made for.
  const [chosen, setChosen] = useState({ responses, status: codes[0]!, example: '' })
  // A choice made for another operation's responses is ignored in the same render, without waiting
  // for an effect. If 404 was chosen and the next operation documents only 200, a kept choice
  // would look up a response that isn't there.
  const { status, example } = chosen.responses === responses ? chosen : { status: codes[0]!, example: '' }
  const examples = useMemo(
    () => responseExamples(document, responses.get(status)!),
    [document, responses, status],
  )
  // A name that matches no example falls back to the first one. With no examples at all, name and
  // body are both undefined, which hides the example menu and brings up the note about a missing
  // body.
  const { name, body: read } = examples.find((entry) => entry.name === example) ?? examples[0] ?? {}
  const body = read && exact(read)
  // Choosing a status drops the chosen example, since its name belongs to the old status; choosing
  // an example keeps the status. A body that starts with "<" is highlighted as XML and any other
  // as JSON.
  return (
    <div className="kre-oas-code-card">
      <header>
        <span>{text('Response')}</span>
        <SegmentedControl
          ariaLabel={text('Response')}
          value={status}
          onValueChange={(next) => setChosen({ responses, status: next, example: '' })}
          options={codes.map((code) => ({
            value: code,
            label: text(code === 'default' ? 'Other' : code),
            icon: <i className={`kre-oas-status-dot kre-oas-status-${statusKind(code)}`} />,
          }))}
        />
        <CopyCodeButton code={body ?? ''} />
      </header>
      {name !== undefined && examples.length > 1 && (
        <Select
          size="xs"
          fluid
          ariaLabel={text('Response example')}
          value={name}
          options={examples.map((entry) => ({ value: entry.name, label: entry.label }))}
          onValueChange={(next) => setChosen({ responses, status, example: next })}
        />
      )}
      {body === undefined ? (
        <p className="kre-oas-muted">{text('No response body is documented.')}</p>
      ) : (
        <CodeSample code={body} language={body.startsWith('<') ? 'xml' : 'json'} />
      )}
    </div>
  )
}

interface CodeSampleProps {
  code: string
  language: string
  /** What the reader sees at first; the lines above it are a scroll away. */
  firstLine?: number
}

/**
 * Starts at the top unless it is given a first line, as response bodies are not.
 */
function CodeSample({ code, language, firstLine = 0 }: CodeSampleProps) {
  const text = useText()
  const section = useRef<HTMLElement>(null)
  // Runs before the browser paints, so the reader doesn't see the top of the program flash by. New
  // code or another first line sets the position again and discards the reader's own scrolling.
  useLayoutEffect(() => {
    // The height of a line is derived from the rendered text: 400 pixels for 20 lines make 20
    // each, so a firstLine of 5 scrolls down by 100.
    const lineHeight = section.current!.scrollHeight / code.split('\n').length
    section.current!.scrollTop = firstLine * lineHeight
  }, [code, firstLine])
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys scroll it
    <section ref={section} className="kre-oas-code-sample" aria-label={text('Code sample')} tabIndex={0}>
      <HighlightedCode code={code} language={language} />
    </section>
  )
}
