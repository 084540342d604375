/*
 * Shows a list of named messages beside an editor for the text of the chosen one. Messages and
 * selection belong to the parent: each change builds a new array for onChange, and the state held
 * here is passing, such as which message is being renamed, deleted or has its menu open.
 * MessageList lays out the rows that are built here, and their menu leads to renaming, another
 * type or the delete dialog. Actions of the protocol come through a context and stand below the
 * editor.
 */
import { useContext, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '../../base/id'
import { LazyCodeEditor } from '../../editor'
import { Button } from '../../ui-kit/button'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { ContextMenu, type ContextMenuItem } from '../../ui-kit/context-menu'
import { EmptyState } from '../../ui-kit/empty-state'
import { Check, MessageSquarePlus, Pencil, Trash2 } from '../../ui-kit/icons'
import { layoutSplitKeys } from '../../ui-kit/layout-split-keys'
import { ListAndEditor } from '../body/list-and-editor'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import type { MessageGroup } from '../model/message-group'
import { inlineSchema } from '../model/schemas/inline-schema'
import type { useReorder } from '../use-reorder'
import { useServerVariables } from '../use-server-variables'
import { MessageActionsContext } from './message-actions-context'
import { MessageList } from './message-list'
import './message-bodies.css'
import { MessageRow } from './message-row'

/**
 * With 99 messages one more can be added, with 100 none. A longer list from the parent is still
 * shown whole.
 */
const mostMessages = 100
/**
 * Their order is the order in the menu, and each needs a translation under request.message.type.
 */
const types = ['text', 'json', 'binary'] as const

export interface MessageBodiesProps {
  messages: readonly MessageGroup[]
  /** An id; the first message counts where there is none of it. */
  selected: string
  onSelect: (id: string) => void
  onChange: (messages: MessageGroup[]) => void
  readOnly?: boolean
  /** Where all messages are of one type. */
  fixedType?: MessageGroup['type']
}

/** Named messages that are sent one by one over an open connection. */
export function MessageBodies(props: MessageBodiesProps) {
  const { messages, onSelect, onChange, readOnly = false, fixedType } = props
  const { t } = useTranslation()
  const schemas = useDebugSchemas()
  const variables = useServerVariables(schemas.serverId)
  const actions = useContext(MessageActionsContext)
  // Undefined just when there are no messages, which brings up the empty state.
  const message = messages.find(({ id }) => id === props.selected) ?? messages[0]
  const [isAdding, setAdding] = useState(false)
  /** Whoever has named a message goes on with its text. */
  const added = useRef('')
  // These hold ids, not messages, so that what they mean is looked up in the current list.
  const [renaming, setRenaming] = useState('')
  const [removing, setRemoving] = useState('')
  const [menu, setMenu] = useState<{ id: string; x: number; y: number }>()

  // Starts from the messages of this render, so a second call before the next render would undo
  // the first. What changes together has to go in one patch, as body and response do below.
  const change = (id: string, patch: Partial<MessageGroup>) =>
    onChange(messages.map((each) => (each.id === id ? { ...each, ...patch } : each)))
  const canAdd = !readOnly && messages.length < mostMessages

  // The id is made here because three places need the same one: the list, the ref that later gives
  // the editor the focus, and the selection. A message of the fixed type json starts as an empty
  // object, so its text is valid from the beginning.
  function add(name: string) {
    const id = newId()
    onChange([...messages, { id, name, type: fixedType ?? 'text', body: fixedType === 'json' ? '{}' : '' }])
    added.current = id
    onSelect(id)
    setAdding(false)
  }
  // If the message in view goes, the first one left is selected: without Two, One is shown of One,
  // Two and Three. Deleting another leaves the selection alone.
  function remove() {
    const left = messages.filter(({ id }) => id !== removing)
    onChange(left)
    if (removing === message?.id) onSelect(left[0]?.id ?? '')
    setRemoving('')
  }

  // Found anew at each render, so the check mark follows the current type, and a menu whose
  // message is gone has no items.
  const ofMenu = messages.find(({ id }) => id === menu?.id)
  const menuItems: ContextMenuItem[] = ofMenu
    ? [
        { label: t('request.message.rename'), icon: <Pencil />, onSelect: () => setRenaming(ofMenu.id) },
        ...(fixedType
          ? []
          : types.map((type, place) => ({
              label: t(`request.message.type.${type}`),
              separator: place === 0,
              icon: ofMenu.type === type ? <Check /> : <span />,
              // Changes the type alone; the text stays as it is, even if it is no JSON.
              onSelect: () => change(ofMenu.id, { type }),
            }))),
        {
          label: t('common.delete'),
          icon: <Trash2 />,
          separator: true,
          danger: true,
          // Deletes nothing yet: a set id opens the dialog, and remove runs when that is
          // confirmed.
          onSelect: () => setRemoving(ofMenu.id),
        },
      ]
    : []

  // MessageList calls this with its markOf, so the rows can be built here, next to the state they
  // need.
  const rows = (markOf: ReturnType<typeof useReorder>['markOf']) =>
    messages.map((each, place) => (
      <MessageRow
        key={each.id}
        message={each}
        place={place}
        type={fixedType ?? each.type}
        isSelected={each === message}
        isRenamed={each.id === renaming}
        readOnly={readOnly}
        mark={markOf(place)}
        onSelect={() => onSelect(each.id)}
        onRename={(name) => change(each.id, { name })}
        onRenamed={() => setRenaming('')}
        onMenu={(x, y) => {
          // Selected first, so that the editor shows the message that the menu is about.
          onSelect(each.id)
          setMenu({ id: each.id, x, y })
        }}
      />
    ))

  // The editor is keyed by message id, so each message gets an editor of its own and onMount runs
  // again. In onMove, the target counts in the list without the moved message: from 2 to 1 turns
  // One, Third, Four into One, Four, Third.
  return (
    <>
      <ListAndEditor
        split={layoutSplitKeys.messageGroups}
        limits={{ minSize: 16, maxSize: 42 }}
        list={(compact) => (
          <MessageList
            compact={compact}
            isAdding={isAdding}
            canAdd={canAdd}
            readOnly={readOnly}
            count={messages.length}
            activeKey={message?.id ?? ''}
            onAdding={setAdding}
            onAdd={add}
            onMove={(from, to) => onChange(messages.toSpliced(from, 1).toSpliced(to, 0, messages[from]!))}
            rows={rows}
          />
        )}
      >
        {message ? (
          <div className="kr-message-editor" data-message-bodies="">
            <LazyCodeEditor
              key={message.id}
              mode={(fixedType ?? message.type) === 'json' ? 'json' : 'text'}
              schema={inlineSchema(message.requestSchema, schemas.document) ?? schemas.request}
              variables={variables}
              value={message.body}
              // The one before is not what is about to be written.
              readOnly={readOnly || isAdding}
              onMount={(editor) => {
                // It may come late, when somebody already names the next one.
                if (added.current === message.id && document.activeElement === document.body) editor.focus()
                // Forgotten at the first mount, whether or not the focus was taken, so that coming
                // back to the message later does not pull the focus into its text.
                added.current = ''
              }}
              // The captured reply answered other words.
              onChange={(body) => change(message.id, { body, response: undefined })}
            />
            {actions && <div className="kr-message-actions">{actions}</div>}
          </div>
        ) : (
          <EmptyState
            icon={<MessageSquarePlus />}
            title={t('request.message.noneTitle')}
            description={t('request.message.noneHint')}
            action={
              !readOnly && <Button onClick={() => setAdding(true)}>{t('request.message.addFirst')}</Button>
            }
          />
        )}
      </ListAndEditor>
      {menu && (
        <ContextMenu
          open
          onOpenChange={(open) => !open && setMenu(undefined)}
          x={menu.x}
          y={menu.y}
          items={menuItems}
          ariaLabel={t('debug.msg.groupsAria')}
        />
      )}
      <ConfirmActionDialog
        open={removing !== ''}
        title={t('request.message.deleteTitle')}
        description={t('request.message.deleteText')}
        confirmLabel={t('common.delete')}
        onConfirm={remove}
        onClose={() => setRemoving('')}
      />
    </>
  )
}
