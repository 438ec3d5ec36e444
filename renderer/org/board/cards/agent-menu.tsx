/*
 * Puts a button on an agent's card that opens a menu of three ways to other pages. A choice first
 * leaves the agent in the navigation store and then changes the active page. The card's own
 * element is the anchor, so the menu lines up with the card and not with the small button.
 */
import { type RefObject, use } from 'react'
import { icons, Menu, MenuRow, usePopUp } from '../../../kit/index.ts'
import { useNavigationStore } from '../../../stores.ts'
import { BoardZoomContext } from '../board-zoom-context.ts'

type AgentMenuProps = {
  agentId: string
  agentName: string
  /** The menu opens below it. */
  card: RefObject<HTMLElement | null>
  iconSize: number
}

/** Leads from an agent's card to the pages about it. */
export function AgentActionMenu({ agentId, agentName, card, iconSize }: AgentMenuProps) {
  const menu = usePopUp()
  // This is a function and not a number. It is handed on uncalled, so the menu can ask for the
  // scale when it needs it.
  const getZoom = use(BoardZoomContext)
  // Read without subscribing, since the card needs the actions and shows nothing of the navigation
  // state.
  const go = useNavigationStore.getState()
  const label = `Open menu for ${agentName}`
  return (
    <>
      <button type="button" className="board-agent-menu" aria-label={label} title="Agent actions" {...menu.trigger}>
        <icons.more size={iconSize} weight="bold" />
      </button>
      <Menu
        {...menu.popUp}
        label="Agent actions"
        beside={card}
        place={{ side: 'below', align: 'end', gap: 2 }}
        getScale={getZoom}
      >
        <MenuRow
          label="Edit agent"
          onChoose={() => {
            // The id goes in before the page changes, so that it is there when the editor is first
            // drawn.
            go.setPendingAgentEditorId(agentId)
            go.setActivePage('agents')
          }}
        />
        <MenuRow
          label="Message agent"
          onChoose={() => {
            go.setPendingAgentChatId(agentId)
            go.setActivePage('agent-chat')
          }}
        />
        <MenuRow
          label="View deliveries"
          onChoose={() => {
            go.setDeliveryAgentFilter({ agentId, agentName })
            go.setActivePage('deliveries')
          }}
        />
      </Menu>
    </>
  )
}
