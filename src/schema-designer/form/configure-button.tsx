/*
 * Shows an icon button whose popover holds an editor for a nested schema. The editor comes from
 * the designer context, so nothing here imports the designer in which this button itself appears.
 */
import { IconButton } from '../../ui-kit/icon-button'
import { Settings2 } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import { type NestedEditor, useDesigner } from './designer-context'
import { SettingsPanel, settingsPopover } from './settings-panel'

interface ConfigureButtonProps extends NestedEditor {
  label: string
  /** Of the panel that it opens. */
  title: string
}

/** Opens the designer of a part of the schema beside it. */
export function ConfigureButton({ label, title, ...editor }: ConfigureButtonProps) {
  // renderEditor runs at each render of the button, even while the popover is closed, so it should
  // do no more than create an element.
  const { renderEditor } = useDesigner()
  return (
    <Popover
      className={settingsPopover}
      placement="left-start"
      ariaLabel={title}
      trigger={
        <IconButton
          className="krDesignerSchemaIconButton"
          variant="secondary"
          icon={<Settings2 />}
          label={label}
        />
      }
    >
      <SettingsPanel title={title}>{renderEditor(editor)}</SettingsPanel>
    </Popover>
  )
}
