/*
 * Draws the list that opens above the composer while a mention or a slash command is typed. The
 * composer store holds the list and its highlight; this code renders them and hands a chosen row
 * back through `choose`. Both kinds of list share `Row`, which marks the highlighted entry and
 * keeps it in view. Focus stays in the field, so the highlight is shown by attributes and not by
 * focus.
 */
import { type ComponentProps, Fragment, type RefObject, useEffect, useRef } from 'react'
import { icons, Loading, MenuDivider, MenuRow, OneLine, Popover } from '../../kit/index.ts'
import { CliSourceBadges } from '../../logos/index.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { useComposer, useSessionStore } from '../../stores.ts'
import type { BuiltInCommand } from './slash-commands.ts'
import { highlightedRow, type Typeahead, type TypeaheadRow } from './typeahead.ts'

/** The field names the row to those who hear the page instead of seeing it. */
export const HIGHLIGHTED_ROW_ID = 'typeahead-highlighted-row'

type TypeaheadMenuProps = { box: RefObject<HTMLElement | null>; field: RefObject<HTMLElement | null> }

/** Whom to mention, or which command to run. The keys stay with the field, which moves the highlighted row. */
export function TypeaheadMenu({ box, field }: TypeaheadMenuProps) {
  const typeahead = useComposer((state) => state.typeahead)
  // The key handler also ignores the list while the tab connects. The two conditions must agree,
  // or a visible list would not answer to the arrow keys.
  const isConnecting = useSessionStore((state) => activeTab(state)?.status === 'connecting')
  const { closeTypeahead } = useComposer.getState()
  // A mention list without rows stays open to say that nothing matches, while an empty command
  // list is not shown.
  const isMentioning = typeahead?.kind === 'mentions'
  return (
    <Popover
      open={!isConnecting && typeahead !== null && (isMentioning || typeahead.rows.length > 0)}
      onClose={closeTypeahead}
      trigger={field}
      beside={box}
      place={{ side: 'above', align: 'both', gap: 4, shift: 12 }}
      maxHeight={isMentioning ? 280 : 220}
      role="listbox"
      label={isMentioning ? 'Mentions' : 'Commands'}
    >
      {typeahead?.kind === 'mentions' && <MentionRows open={typeahead} />}
      {typeahead?.kind === 'commands' && <CommandRows open={typeahead} />}
    </Popover>
  )
}

function MentionRows({ open }: { open: Extract<Typeahead, { kind: 'mentions' }> }) {
  const { rows, trigger } = open
  if (!rows.length) return <Loading text={trigger.prefix === '@' ? 'No matching agents' : 'No matching channels'} />
  // A header appears where the group name differs from that of the row before, so rows of a group
  // must be adjacent, as `listMentionItems` sorts them. The first row has none before it and gets
  // a header without a divider. The key joins kind and id, as ids are only compared within a kind.
  return rows.map((item, index) => (
    <Fragment key={`${item.kind} ${item.id}`}>
      {item.orgName !== rows[index - 1]?.orgName && <OrgHeader name={item.orgName} showDivider={index > 0} />}
      <Row
        open={open}
        row={item}
        icon={item.kind === 'agent' ? icons.agentMention : icons.channel}
        label={item.name}
        hint={item.subtitle && <OneLine>{item.subtitle}</OneLine>}
      />
    </Fragment>
  ))
}

function OrgHeader({ name, showDivider }: { name: string; showDivider: boolean }) {
  return (
    <>
      {showDivider && <MenuDivider />}
      <div className="typeahead-group">{name}</div>
    </>
  )
}

/**
 * Keyed by `BuiltInCommand`, so the compiler asks for an icon for every built-in command.
 */
const COMMAND_ICONS: Record<BuiltInCommand, icons.IconDrawing> = {
  '/clear': icons.clean,
  '/cost': icons.cost,
  '/model': icons.model,
  '/mcp': icons.plugs,
  '/skills': icons.skills,
  '/help': icons.help,
}

function CommandRows({ open }: { open: Extract<Typeahead, { kind: 'commands' }> }) {
  // `ofSkills` holds for the whole list, so its rows share one icon; otherwise the cast takes each
  // row for a built-in command.
  return open.rows.map((row) => (
    <Row
      key={row.command}
      open={open}
      row={row}
      icon={open.ofSkills ? icons.skills : COMMAND_ICONS[row.command as BuiltInCommand]}
      label={
        <>
          <code className="typeahead-command">{row.command}</code> {row.description}
        </>
      }
      trailing={row.sources && <CliSourceBadges sources={row.sources} />}
    />
  ))
}

type RowProps = Pick<ComponentProps<typeof MenuRow>, 'icon' | 'label' | 'hint' | 'trailing'> & {
  open: Typeahead
  row: TypeaheadRow
}

function Row({ open, row, ...look }: RowProps) {
  const element = useRef<HTMLButtonElement>(null)
  // Rows are compared by identity, so `highlightedRow` has to return the very object from the
  // list, not a copy.
  const isHighlighted = highlightedRow(open) === row
  useEffect(() => {
    // 'nearest' scrolls only as far as needed and leaves a row that is already visible where it
    // is.
    if (isHighlighted) element.current?.scrollIntoView({ block: 'nearest' })
  }, [isHighlighted])
  // Only the highlighted row carries the id, which keeps it unique in the page as the highlight
  // moves. A click calls the same `choose` as Enter and Tab do in the field.
  return (
    <MenuRow
      ref={element}
      id={isHighlighted ? HIGHLIGHTED_ROW_ID : undefined}
      role="option"
      aria-selected={isHighlighted}
      active={isHighlighted}
      onChoose={() => useComposer.getState().choose(row)}
      {...look}
    />
  )
}
