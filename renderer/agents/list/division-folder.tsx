/*
 * Draws a folder as a card that can be chosen to filter the list. The card is selected while the
 * list store's filter equals the folder's own, and opening it hands that filter to the store,
 * where a second click on the same card goes back to all agents.
 */
import { memo } from 'react'
import { Card, OneLine } from '../../kit/index.ts'
import { AgentAvatar } from '../../org/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import type { Folder } from './agent-list-view.ts'
import './division-folder.css'

/**
 * The rest are only counted: with 6 agents the card shows 4 faces and +2, with 4 or fewer no
 * number.
 */
const SHOWN_FACES = 4

/** A department as a folder, with the faces of its first agents. */
export const DivisionFolder = memo(({ folder }: { folder: Folder }) => {
  const { label, filter, agents } = folder
  const { useList } = useAgentsPage()
  const active = useList(({ filterDept }) => filterDept === filter)
  const count = agents.length
  return (
    <Card label={label} selected={active} onOpen={() => useList.getState().chooseFolder(filter)}>
      <strong>
        <OneLine>{label}</OneLine>
      </strong>
      <small>{count === 0 ? 'Empty' : `${count} ${count === 1 ? 'agent' : 'agents'}`}</small>
      <div className="agent-folder-faces">
        {agents.slice(0, SHOWN_FACES).map(({ id, name }) => (
          <AgentAvatar key={id} agentId={id} agentName={name} size={20} />
        ))}
        {count > SHOWN_FACES && <small>+{count - SHOWN_FACES}</small>}
      </div>
    </Card>
  )
})
