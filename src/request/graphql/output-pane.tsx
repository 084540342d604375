/*
 * Shows the document and the variables in two editors, each under a head with buttons. What is
 * shown is derived from the builder's store: a text of the user's own or a stored one if there is
 * one, otherwise what the ticked fields generate. Typing goes back through builder.type, after
 * which that text stands in place of the generated one until it is taken back. Problems come from
 * the generator or from the debug schemas, depending on which text is shown.
 */
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { LazyCodeEditor } from '../../editor'
import { Button } from '../../ui-kit/button'
import { Copy, RotateCcw, Undo2 } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { Splitter, SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { useCopy } from '../../ui-kit/use-copy'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import { graphqlOperations } from '../model/sending/graphql-syntax'
import { useServerVariables } from '../use-server-variables'
import { useBuilder } from './builder-context'
import { ErrorHint } from './error-hint'
import { areVariablesValid, inlineDocument, isValidQuery, queryOf, variablesOf } from './query-builder'

/** The query as text, to read, copy and edit. */
export function OutputPane({ sideBySide }: { sideBySide: boolean }) {
  const { t } = useTranslation()
  // Its bringBack is passed on below as a bare function. That works because it reads the store
  // from its closure and does not use this.
  const builder = useBuilder()
  const schemas = useDebugSchemas()
  const variables = useServerVariables(schemas.serverId)
  // One outcome serves all three copy actions, so a single status line at the bottom reports
  // whichever came last.
  const { outcome, copy } = useCopy(1800)
  // The selector builds a new object on each call; without useShallow it would never equal the one
  // before. variablesOf gives a string, so that field compares by content. taken can also be
  // 'clear', which matches neither pane, so neither head offers Undo for it.
  const state = useStore(
    builder,
    useShallow((state) => ({
      query: queryOf(state),
      variables: variablesOf(state),
      isOwnQuery: state.document !== undefined,
      areOwnVariables: state.variables !== undefined,
      isTicked: state.structure.roots.length > 0,
      isValid: isValidQuery(state),
      areVariablesValid: areVariablesValid(state),
      errors: state.generated.errors,
      operationName: state.operationName,
      taken: state.taken?.by,
    })),
  )
  const { isOwnQuery, isTicked, isValid, errors, operationName = '' } = state
  // Only an own text is searched for operations, so a generated query never gets the select. With
  // 'One' and 'Two' in the text and a chosen name that is in neither, the select falls back to
  // showing 'One'.
  const operations = useMemo(
    () => (isOwnQuery ? graphqlOperations(state.query) : []),
    [isOwnQuery, state.query],
  )
  // Fields that are complete may still be at odds with each other.
  const problems =
    isOwnQuery || errors.length === 0 ? schemas.queryProblems : errors.map(({ message }) => message)
  // The generator's errors go before the schema's problems as long as the query is generated and
  // has any. A single problem is written out; for several, the count is shown and the hint holds
  // them all, one to a line. Going back to generated is offered only when something is ticked,
  // since otherwise there would be nothing to go back to. Both plain Copy buttons depend on
  // isValid, which covers document and variables together: own variables that are no JSON object
  // also block copying the document.
  return (
    <div className="kr-query-output">
      <Splitter
        storageKey="korrindal:graphql-output-split"
        defaultSizes={[58, 42]}
        orientation={sideBySide ? 'horizontal' : 'vertical'}
        panels={[
          { id: 'document', minSize: 12 },
          { id: 'variables', minSize: 8 },
        ]}
      >
        <SplitterPanel id="document">
          <Head
            title={t('graphql.document')}
            onTakeBack={isOwnQuery && isTicked && (() => builder.takeBack('document'))}
            onBringBack={state.taken === 'document' && builder.bringBack}
            onCopy={isValid && (() => copy(state.query))}
          >
            <Button
              size="xs"
              variant="ghost"
              disabled={!isValid || isOwnQuery}
              onClick={() => copy(inlineDocument(builder.getState()))}
            >
              {t('graphql.copyInline')}
            </Button>
            {operations.length > 1 && (
              <NativeSelect
                size="xs"
                aria-label={t('graphql.operationToRun')}
                title={t('graphql.operationToRun')}
                value={operations.includes(operationName) ? operationName : operations[0]}
                onChange={({ target }) => builder.chooseRun(target.value)}
              >
                {operations.map((name) => (
                  <option key={name}>{name}</option>
                ))}
              </NativeSelect>
            )}
          </Head>
          {problems && problems.length > 0 && (
            <p role="status" className="kr-query-problems">
              <ErrorHint text={problems.join('\n')} />
              {problems.length === 1 ? problems[0] : t('graphql.issues', { count: problems.length })}
            </p>
          )}
          <LazyCodeEditor
            language="graphql"
            value={state.query}
            invalid={!isValid}
            ariaLabel={t('graphql.documentAria')}
            fontSize={12}
            contextMenu={false}
            onChange={(text) => builder.type('document', text)}
          />
        </SplitterPanel>
        <SplitterHandle id="document:variables" label={t('graphql.resizeOutput')} />
        <SplitterPanel id="variables">
          <Head
            title={t('graphql.variables')}
            onTakeBack={state.areOwnVariables && isTicked && (() => builder.takeBack('variables'))}
            onBringBack={state.taken === 'variables' && builder.bringBack}
            onCopy={isValid && (() => copy(state.variables))}
          />
          <LazyCodeEditor
            mode="json"
            value={state.variables}
            schema={schemas.variables}
            variables={variables}
            invalid={!state.areVariablesValid}
            ariaLabel={t('graphql.variablesAria')}
            fontSize={12}
            contextMenu={false}
            onChange={(text) => builder.type('variables', text)}
          />
        </SplitterPanel>
      </Splitter>
      {outcome !== 'idle' && (
        <p role="status">{t(outcome === 'copied' ? 'graphql.copied' : 'graphql.copyFailed')}</p>
      )}
    </div>
  )
}

/**
 * The callbacks take false so that a caller can write a condition followed by && and the action.
 */
interface HeadProps {
  title: string
  /** The text stands in place of what the ticked fields give. */
  onTakeBack: (() => void) | false
  /** That has just happened, and can be undone. */
  onBringBack: (() => void) | false
  /**
   * False disables the button but leaves it in place, unlike the two above, without which their
   * button is not there at all.
   */
  onCopy: (() => void) | false
  /**
   * Further controls, placed after Copy.
   */
  children?: ReactNode
}

/**
 * Undo and going back share one button. Undo goes first, and icon, click and label each make that
 * choice separately: they have to agree, or the button would say one thing and do another.
 */
function Head({ title, onTakeBack, onBringBack, onCopy, children }: HeadProps) {
  const { t } = useTranslation()
  return (
    <header>
      <h3>{title}</h3>
      {(onBringBack || onTakeBack) && (
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={onBringBack ? <Undo2 /> : <RotateCcw />}
          onClick={onBringBack || onTakeBack || undefined}
        >
          {t(onBringBack ? 'common.undo' : 'graphql.backToGenerated')}
        </Button>
      )}
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Copy />}
        disabled={!onCopy}
        onClick={onCopy || undefined}
      >
        {t('graphql.copy')}
      </Button>
      {children}
    </header>
  )
}
