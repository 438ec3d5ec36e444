/*
 * Lays out the controls for mode, model and working directory in one row, with the connector icons
 * at the end. It keeps no state and passes no props to them, so each control finds its own data.
 */
import { Still } from '../../kit/index.ts'
import { ModelPicker } from '../models/model-picker.tsx'
import { ConnectorIcons } from '../status/connector-icons.tsx'
import { AssistantModePicker } from './assistant-mode-picker.tsx'
import { WorkingDirectoryButton } from './working-directory-button.tsx'
import './status-bar.css'

/** Below the conversation: how and where the next prompt is answered. */
export function StatusBar() {
  return (
    <Still className="status-bar">
      <AssistantModePicker />
      <StatusDivider />
      <ModelPicker />
      <StatusDivider />
      <WorkingDirectoryButton />
      <ConnectorIcons />
    </Still>
  )
}

/**
 * Purely visual, so screen readers skip it.
 */
function StatusDivider() {
  return <span className="status-divider" aria-hidden="true" />
}
