/*
 * Shows a plan of requests before it runs: notices, then the steps, then buttons for its data,
 * variables and assertions, and at the end the one that runs it. It keeps no state; counts and
 * notices are derived from `card` at each render. Clicks go out through `act`, as a word such as
 * 'run' or as an object such as { open: ref }. The steps are drawn from `card.steps`, but their
 * scripts are looked up in `card.raw`, so the two have to describe the same plan.
 */
import { memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { Protocol } from '../../../openapi/operation-protocol'
import { RequestMark } from '../../../request/request-mark'
import type { PlanCardStep, ScenarioPlanCard } from '../../../scenario/model/cards/plan-card'
import type { ScenarioRequest } from '../../../scenario/model/plan/scenario-plan'
import { Button } from '../../../ui-kit/button'
import {
  CircleAlert,
  Database,
  Info,
  ListChecks,
  OctagonX,
  Play,
  Repeat2,
  Route,
  Sparkles,
  TriangleAlert,
  Variable,
} from '../../../ui-kit/icons'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import { EndpointChip } from './endpoint-chip'
import './scenario-cards.css'

/**
 * Puts the common prefix before a key, so `say('step')` looks up "aiChat.cards.scenario.step". It
 * calls `useTranslation` and is therefore a hook itself: call it at the top of a component, not in
 * a condition or a loop.
 */
const useWords = () => {
  const { t } = useTranslation()
  return (key: string, values?: object) => t(`aiChat.cards.scenario.${key}`, { ...values })
}

/** A plan of requests: what will run, what is missing for it, and the button that runs it. */
export default memo(function ScenarioPlanCardView({ card, act, disabled }: CardProps<'scenario-plan'>) {
  const say = useWords()
  const { name, description, steps, dataRows = 0, iterations = 1, dataNeeded, dataReady, unused } = card
  // Needed data alone doesn't make a plan incomplete: once `dataReady` is set, the data button
  // still shows the number but no longer warns. This changes the label of the run button, whereas
  // `card.ready` decides whether it can be pressed.
  const isIncomplete = dataNeeded.length > 0 && !dataReady
  // Rows win over iterations from the second row on: 3 rows and 5 iterations make 3 runs, 1 row
  // and 5 iterations make 5.
  const runs = dataRows > 1 ? dataRows : iterations
  const counted = say('step', { count: steps.length })
  // `step.index` is the place of a step in `card.raw.steps`, counted from 0, and not its place in
  // the list drawn here. If it pointed elsewhere, a step would show the scripts of another one.
  return (
    <CardFrame
      icon={<Route />}
      title={name}
      aside={runs > 1 ? `${counted} · ${say('runs', { count: runs })}` : counted}
    >
      {description && <p className="kr-scenario-remark">{description}</p>}
      <Notices card={card} />
      <ol className="kr-scenario-plan">
        {steps.map((step) => (
          <Step
            key={step.id ?? `step-${step.index}`}
            // One request has said its name above.
            step={steps.length === 1 && step.name === description ? { ...step, name: step.ref } : step}
            scripts={card.raw.steps[step.index]?.request?.scripts}
            onOpen={(ref) => act({ open: ref })}
            onQuote={(ref) => act({ quote: ref })}
          />
        ))}
      </ol>
      {unused.length > 0 && (
        <p className="kr-scenario-remark">
          {say('unusedPrefix')} <code>{unused.join(', ')}</code>
        </p>
      )}
      <div className="kr-scenario-gates">
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Database />}
          disabled={disabled}
          data-warns={isIncomplete || undefined}
          onClick={() => act({ show: 'data' })}
        >
          {say('gate.data')}
          {dataNeeded.length > 0 && <small>{dataNeeded.length}</small>}
        </Button>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Variable />}
          disabled={disabled}
          onClick={() => act({ show: 'variables' })}
        >
          {say('gate.variables')}
        </Button>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<ListChecks />}
          disabled={disabled}
          onClick={() => act({ show: 'assertions' })}
        >
          {say('gate.assertions')}
        </Button>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Sparkles />}
          title={say('refineTitle')}
          disabled={disabled}
          onClick={() => act('refine')}
        >
          {say('refine')}
        </Button>
      </div>
      <footer>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={card.stopOnFailure ? <OctagonX /> : <Repeat2 />}
          title={say('stopTitle')}
          aria-pressed={card.stopOnFailure}
          disabled={disabled}
          onClick={() => act('toggle-stop')}
        >
          {say(card.stopOnFailure ? 'stopsFirstFailure' : 'continuesPastFailures')}
        </Button>
        <Button
          size="xs"
          variant="primary"
          leadingIcon={<Play />}
          disabled={disabled || !card.ready}
          onClick={() => act('run')}
        >
          {isIncomplete
            ? say('fillValues', { count: dataNeeded.length })
            : say(card.stale ? 'runAnyway' : 'runScenario')}
        </Button>
      </footer>
    </CardFrame>
  )
})

/**
 * The notices on rows and on iterations exclude each other; those on unknown operations and on a
 * stale plan can stand beside either.
 */
function Notices({ card }: { card: ScenarioPlanCard }) {
  const say = useWords()
  // Rows and iterations are weighed here by the same rule as `runs` in the card. Change both
  // together, or the heading and the notice will tell different numbers.
  const { dataRows = 0, dataColumns = [], iterations = 1, unknownRefs, stale } = card
  return (
    <>
      {dataRows > 1 ? (
        <Remark icon={<Info />}>
          {say('datasetNotice', { count: dataRows, columns: dataColumns.join(', ') })}
        </Remark>
      ) : (
        iterations > 1 && <Remark icon={<Info />}>{say('repeatsNotice', { count: iterations })}</Remark>
      )}
      {unknownRefs.length > 0 && (
        <Remark icon={<CircleAlert />} tone="danger">
          {say('missingNotice', { refs: unknownRefs.join(', ') })}
        </Remark>
      )}
      {stale && (
        <Remark icon={<TriangleAlert />} tone="warning">
          {say('staleNotice')}
        </Remark>
      )}
    </>
  )
}

/**
 * Without a `tone` React leaves the attribute out, so the styles see a plain notice.
 */
function Remark({ icon, tone, children }: { icon: ReactNode; tone?: string; children: ReactNode }) {
  return (
    <p className="kr-scenario-notice" data-tone={tone}>
      {icon}
      {children}
    </p>
  )
}

interface StepProps {
  step: PlanCardStep
  /**
   * Undefined if the raw plan has no such step, no request in it or no scripts; Step then goes on
   * with an empty object.
   */
  scripts?: ScenarioRequest['scripts']
  onOpen: (ref: string) => void
  onQuote: (ref: string) => void
}

/**
 * One entry of the plan. The list number is set from `step.index`, so index 2 is shown as 3 even
 * if the steps before it aren't in the list.
 */
function Step({ step, scripts = {}, onOpen, onQuote }: StepProps) {
  const { t } = useTranslation()
  const say = useWords()
  // `extracts` and `consumes` are lists, but `assertions` is a number already. Their sum decides
  // whether the inner list is drawn at all: 0 extracts, 1 variable and 2 assertions make 3. A
  // single data row adds nothing to it, since only two or more are worth a tag.
  const { ref, name, protocol, extracts, consumes, assertions, dataRows = 0, skip } = step
  return (
    <li value={step.index + 1} data-skipped={skip || undefined}>
      <EndpointChip value={ref} onOpen={onOpen} onQuote={onQuote} />
      {protocol !== 'http' && <RequestMark protocol={protocol as Protocol} />}
      {skip && <span className="kr-scenario-tag">{say('skippedTag')}</span>}
      {name !== ref && <p>{name}</p>}
      {extracts.length + consumes.length + assertions > 0 || dataRows > 1 ? (
        <ul>
          {extracts.map((extract) => (
            <li key={extract.name} dir="ltr" className="kr-scenario-tag" data-tone="made">
              <Variable aria-hidden="true" />
              {extract.name}
              <small>← {extract.from}</small>
            </li>
          ))}
          {consumes.map((variable) => (
            <li key={variable} className="kr-scenario-tag">{`{{${variable}}}`}</li>
          ))}
          {assertions > 0 && (
            <li className="kr-scenario-tag" title={say('assertionsTitle')}>
              <ListChecks aria-hidden="true" />
              {assertions}
            </li>
          )}
          {dataRows > 1 && (
            <li className="kr-scenario-tag" title={say('stepRowsTitle')}>
              <Repeat2 aria-hidden="true" />×{dataRows}
            </li>
          )}
        </ul>
      ) : null}
      {/* All of it: whoever presses "Run" lets it run. */}
      {scripts.preRequest && <Script title={t('request.script.before')} code={scripts.preRequest} />}
      {scripts.test && <Script title={t('request.script.after')} code={scripts.test} />}
    </li>
  )
}

/** Marks that turn the writing direction could show another program than the one that runs. */
const turns = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g
const inDigits = (mark: string) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`

/**
 * The replacing affects the shown text alone, not the script in the plan. `turns` is shared and
 * has the g flag, which is fine with `replace`, as it starts from the beginning each time; `test`
 * would carry its position over to the next call.
 */
const Script = ({ title, code }: { title: string; code: string }) => (
  <figure className="kr-scenario-script">
    <figcaption>{title}</figcaption>
    <pre dir="ltr">{code.replace(turns, inDigits)}</pre>
  </figure>
)
