import { Copy, RotateCcw } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { LazyCodeEditor } from '../../editor'
import { Button } from '../../ui-kit/button'
import { Splitter, SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import { useCopy } from '../../ui-kit/use-copy'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import { useServerVariables } from '../use-server-variables'
import { useBuilder } from './builder-context'
import { ErrorHint } from './error-hint'
import { areVariablesValid, inlineDocument, isValidQuery, queryOf, variablesOf } from './query-builder'

/** The query as text, to read, copy and edit. */
export function OutputPane({ sideBySide }: { sideBySide: boolean }) {
  const { t } = useTranslation()
  const builder = useBuilder()
  const schemas = useDebugSchemas()
  const variables = useServerVariables(schemas.serverId)
  const { outcome, copy } = useCopy(1800)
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
    })),
  )
  const { isOwnQuery, isTicked, isValid, errors } = state
  // Fields that are complete may still be at odds with each other.
  const problems =
    isOwnQuery || errors.length === 0 ? schemas.queryProblems : errors.map(({ message }) => message)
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
            fontSize={12.5}
            contextMenu={false}
            onChange={(text) => builder.type('document', text)}
          />
        </SplitterPanel>
        <SplitterHandle id="document:variables" label={t('graphql.resizeOutput')} />
        <SplitterPanel id="variables">
          <Head
            title={t('graphql.variables')}
            onTakeBack={state.areOwnVariables && isTicked && (() => builder.takeBack('variables'))}
            onCopy={isValid && (() => copy(state.variables))}
          />
          <LazyCodeEditor
            mode="json"
            value={state.variables}
            schema={schemas.variables}
            variables={variables}
            invalid={!state.areVariablesValid}
            ariaLabel={t('graphql.variablesAria')}
            fontSize={12.5}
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

interface HeadProps {
  title: string
  /** The text stands in place of what the ticked fields give. */
  onTakeBack: (() => void) | false
  onCopy: (() => void) | false
  children?: ReactNode
}

function Head({ title, onTakeBack, onCopy, children }: HeadProps) {
  const { t } = useTranslation()
  return (
    <header>
      <h3>{title}</h3>
      {onTakeBack && (
        <Button size="xs" variant="ghost" leadingIcon={<RotateCcw />} onClick={onTakeBack}>
          {t('graphql.backToGenerated')}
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
