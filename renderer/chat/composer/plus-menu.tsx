/*
 * Shows the plus button of the composer and the menu it opens. The rows that begin a prompt or
 * attach files go through the composer store, while those for the screen, the marketplace and plan
 * mode act on the session store. Actions are read once with `getState()`, and only values that
 * change what is shown are subscribed to. The button is disabled while the active tab is busy.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { Flyout, IconButton, icons, Loading, Menu, MenuDivider, MenuRow, usePopUp } from '../../kit/index.ts'
import { CliSourceBadges, TarvioLogoMark } from '../../logos/index.ts'
import { cliRouteOf } from '../../state/session/cli-routes.ts'
import { activeTab, isActiveTabBusy } from '../../state/session-selectors.ts'
import { useComposer, useSessionStore } from '../../stores.ts'

/** Further ways to begin a prompt. */
export function PlusMenu({ field }: { field: RefObject<HTMLTextAreaElement | null> }) {
  const { trigger, popUp } = usePopUp()
  const activeTabId = useSessionStore((state) => state.activeTabId)
  const isRunning = useSessionStore(isActiveTabBusy)
  const { chooseFiles, beginWith, openMentionFromMenu } = useComposer.getState()
  // The caret is read when the row is chosen, not when the menu renders, so the sign goes where
  // the user last stood in the text. The field must be mounted by then.
  const mention = (prefix: '@' | '#') => openMentionFromMenu(prefix, field.current!.selectionStart)

  // As an effect event, this calls the latest `onClose` without making it a dependency. The effect
  // therefore runs on mount and when the active tab changes, not on each render.
  const close = useEffectEvent(popUp.onClose)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what it offers is for the tab that was active.
  useEffect(() => close(), [activeTabId])

  return (
    <>
      <IconButton
        {...trigger}
        place="composer"
        icon={icons.add}
        label="Attach files"
        title={isRunning ? 'Stop the task to attach files' : 'Attach files'}
        disabled={isRunning}
      />
      <Menu {...popUp} label="Add" width={224} place={{ side: 'above', align: 'start', gap: 8 }}>
        <MenuRow icon={icons.attach} label="Attach files" onChoose={() => void chooseFiles()} />
        <ScreenRow />
        <MenuDivider />
        <MenuRow icon={TarvioLogoMark} label="Spawn an agent" onChoose={() => beginWith('Create an agent that ')} />
        <MenuRow icon={icons.agent} label="Mention agent" onChoose={() => mention('@')} />
        <MenuRow icon={icons.channel} label="Mention channel" onChoose={() => mention('#')} />
        <SkillsFlyout />
        <PlanModeRow />
      </Menu>
    </>
  )
}

function ScreenRow() {
  // This calls the session's `sendMessage` directly instead of the composer's `send`, so a chosen
  // agent or channel does not redirect the prompt.
  const { sendMessage } = useSessionStore.getState()
  return (
    <MenuRow
      icon={icons.screen}
      label="See my screen"
      onChoose={() => void sendMessage('Look at my screen and tell me what you see.')}
    />
  )
}

function SkillsFlyout() {
  const skills = useComposer((state) => state.skills)
  const { beginWith, loadSkills } = useComposer.getState()
  // `void` keeps the promise from being returned, as React would take a returned value for the
  // effect's cleanup.
  useEffect(() => void loadSkills(), [loadSkills])
  return (
    <Flyout icon={icons.skills} label="Skills" width={260} maxHeight={320} endsWithMenu>
      {skills.map(({ name, sources }) => (
        <MenuRow
          key={name}
          label={name}
          trailing={<CliSourceBadges sources={sources} />}
          onChoose={() => beginWith(`/${name} `)}
        />
      ))}
      {!skills.length && <Loading text="No skills installed" />}
      <MenuDivider />
      <MenuRow icon={icons.skills} label="Manage Skills" onChoose={openSkills} />
    </Flyout>
  )
}

function openSkills() {
  // The store offers only a toggle here, so the check keeps a marketplace that is already open
  // from being closed.
  const { skillsMarketplaceOpen, toggleSkillsMarketplace } = useSessionStore.getState()
  if (!skillsMarketplaceOpen) toggleSkillsMarketplace()
}

/** Also where the user has left the mode in which it is offered, or they could not end it. */
function PlanModeRow() {
  const isCodeMode = useSessionStore((state) => state.assistantMode === 'code')
  const isForClaude = useSessionStore((state) => cliRouteOf(state) === 'claude')
  const tab = useSessionStore(activeTab)
  const { togglePlanMode } = useSessionStore.getState()
  // A tab whose `planMode` is 'plan' counts as planning only while the route is Claude. Outside
  // code mode the row then stays, checked, so that the mode can be ended; with another route it is
  // hidden there, and in code mode it is shown disabled with the reason.
  const isPlanning = isForClaude && tab?.planMode === 'plan'
  if (!tab || !(isCodeMode || isPlanning)) return null
  return (
    <>
      <MenuDivider />
      <MenuRow
        icon={icons.plan}
        label={isPlanning ? 'Plan mode (on)' : 'Plan mode'}
        checked={isPlanning}
        disabledBecause={isForClaude ? undefined : 'Only Claude plans first: other models begin to work at once'}
        onChoose={() => togglePlanMode(tab.id)}
      />
    </>
  )
}
