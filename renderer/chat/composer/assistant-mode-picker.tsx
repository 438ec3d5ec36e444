/*
 * Lets the user switch the session store's assistantMode from a menu. The button and the checked
 * row both follow the store, so a choice shows up once setAssistantMode has changed it.
 */
import type { AssistantMode } from '../../../window-bridge/chat.ts'
import { abovePicker, icons, Menu, MenuRow, PickerButton, usePopUp } from '../../kit/index.ts'
import { useSessionStore } from '../../stores.ts'

const MODES: { value: AssistantMode; label: string; icon: icons.IconDrawing }[] = [
  { value: 'chat', label: 'Chat', icon: icons.chat },
  { value: 'code', label: 'Code', icon: icons.code },
]

/** How the next prompts are to be treated. */
export function AssistantModePicker() {
  const { trigger, popUp } = usePopUp()
  const assistantMode = useSessionStore((state) => state.assistantMode)
  const { setAssistantMode, endOrbWish } = useSessionStore.getState()
  // A stored mode that is not in MODES falls back to the first entry, "Chat". Its value then
  // differs from assistantMode, so the icon is drawn regular instead of filled and no row is
  // checked.
  const { label, icon: Icon, value } = MODES.find((mode) => mode.value === assistantMode) ?? MODES[0]!
  return (
    <>
      <PickerButton
        {...trigger}
        picture={<Icon size={14} weight={value === assistantMode ? 'fill' : 'regular'} />}
        label={label}
        title="Switch mode"
      />
      <Menu {...popUp} label="Mode" place={abovePicker}>
        {MODES.map((mode) => (
          <MenuRow
            key={mode.value}
            icon={mode.icon}
            label={mode.label}
            checked={mode.value === assistantMode}
            onChoose={() => {
              setAssistantMode(mode.value)
              endOrbWish()
            }}
          />
        ))}
      </Menu>
    </>
  )
}
