/*
 * Edits one channel from the store. Name, topic and icon are drafts until Save sends the
 * difference, while adding or removing a member goes to the store at once and deletion asks first.
 * The outer component finds the channel and gives the form a key made of the stored fields, so the
 * drafts start afresh when those change. Saving and deleting close the modal only on success.
 */
import { useState } from 'react'
import { type Channel, type ChannelPatch, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { Badge, Button, Chip, ConfirmDialog, ListRow, Modal, Note, ScrollArea } from '../../kit/index.ts'
import { AgentAvatar, useTarvioAgents } from '../../org/index.ts'
import { useChannelStore } from '../../stores.ts'
import { ChannelFields } from './create-channel.tsx'
import { ChannelIconPicker } from './icon-picker.tsx'
import './channel-dialogs.css'

/** Nothing when the channel is gone. */
export function ChannelSettingsModal() {
  // When no channel has the id, be it deleted or no longer set, this is undefined and the modal
  // disappears.
  const channel = useChannelStore((state) => state.channels.find(({ id }) => id === state.settingsModalChannelId))
  if (!channel) return null
  // A change from elsewhere takes the place of what is being edited.
  const { id, name, topic, icon } = channel
  // Members are not part of the key, so adding an agent keeps unsaved text. JSON keeps the fields
  // apart: a null topic and the text 'null' give different keys.
  return <Settings key={JSON.stringify([id, name, topic, icon])} channel={channel} />
}

function Settings({ channel }: { channel: Channel }) {
  const { updating, error, updateChannel, closeSettingsModal } = useChannelStore()
  const [name, setName] = useState(channel.name)
  const [topic, setTopic] = useState(channel.topic ?? '')
  const [icon, setIcon] = useState(channel.icon)
  // Holds only what differs after trimming; spreading false adds nothing. With the name 'ops' and
  // no topic stored, typing ' ops ' and a few blanks gives an empty patch, and Save stays
  // disabled. A cleared topic is sent as null.
  const patch: ChannelPatch = {
    ...(name.trim() !== channel.name && { name: name.trim() }),
    ...((topic.trim() || null) !== (channel.topic || null) && { topic: topic.trim() || null }),
    ...(icon !== channel.icon && { icon }),
  }
  const isChanged = Object.keys(patch).length > 0
  // A failed update skips the closing, so the modal stays open and shows the store's error.
  const save = () => updateChannel(channel.id, patch).then(closeSettingsModal, () => {}) // `error` tells why
  return (
    <Modal
      title="Channel settings"
      onClose={closeSettingsModal}
      onBackdropClick={closeSettingsModal}
      onEscape={closeSettingsModal}
      footer={
        <>
          <DeleteChannel channel={channel} />
          <Button onClick={closeSettingsModal}>{isChanged ? 'Cancel' : 'Close'}</Button>
          <Button
            kind="primary"
            disabled={!name.trim() || !isChanged}
            busy={updating && 'Saving…'}
            onClick={() => void save()}
          >
            Save
          </Button>
        </>
      }
    >
      <div className="channel-dialog">
        <ChannelFields
          name={name}
          topic={topic}
          onName={channel.seedKind === 'division' ? undefined : setName}
          onTopic={setTopic}
        />
        <section>
          <h3>Icon</h3>
          <ChannelIconPicker value={icon} onChange={setIcon} />
        </section>
        <Members channelId={channel.id} />
        {error && <Note tone="warn">{error}</Note>}
      </div>
    </Modal>
  )
}

/**
 * Chips show who is in, the list below who can be added. The user's own chip has no remove button,
 * and an agent missing from the loaded agents appears under its id.
 */
function Members({ channelId }: { channelId: string }) {
  // Undefined while the store has no list for this channel, hence the optional chaining below.
  const members = useChannelStore((state) => state.membersByChannel[channelId])
  const loadingMembers = useChannelStore((state) => state.loadingMembers)
  // Taken once without subscribing, as these are actions and not data to draw.
  const { addMember, removeMember } = useChannelStore.getState()
  const { agents, loading } = useTarvioAgents()
  // With agents a, b and c and the members b and the user, this leaves a and c.
  const others = agents.filter(({ id }) => !members?.some(({ agentId }) => agentId === id))
  return (
    <>
      <section>
        <h3>Members</h3>
        {!members?.length && <p>{loadingMembers ? 'Loading members…' : 'No agents in this channel yet.'}</p>}
        <div className="channel-chips">
          {members?.map(({ agentId }) =>
            agentId === USER_MEMBER_ID ? (
              <Chip key={agentId} name="You" />
            ) : (
              <Chip
                key={agentId}
                name={agents.find(({ id }) => id === agentId)?.name ?? agentId}
                onRemove={() => void removeMember(channelId, agentId)}
              />
            ),
          )}
        </div>
      </section>
      <section>
        <h3>Add agents</h3>
        {others.length === 0 && <p>{loading ? 'Loading agents…' : 'All agents are already members.'}</p>}
        <ScrollArea className="channel-agents">
          {others.map(({ id, name }) => (
            <ListRow
              key={id}
              picture={<AgentAvatar agentId={id} agentName={name} size={20} />}
              title={name}
              actions={<Badge>+ Add</Badge>}
              onOpen={() => void addMember(channelId, id)}
            />
          ))}
        </ScrollArea>
      </section>
    </>
  )
}

/**
 * Looked up by `seedKind` in the dialog, so a further kind of seed needs its text here. A channel
 * without a seed kind gets no extra warning.
 */
const WARNINGS = {
  main: "This is the org's #main channel. Deleting it removes the seeded channel — the seeder will not auto-recreate it.",
  division: 'This channel mirrors a division. Deleting it does not delete the division.',
}

function DeleteChannel({ channel: { id, name, seedKind } }: { channel: Channel }) {
  const { deleteChannel, closeSettingsModal } = useChannelStore.getState()
  const [asking, setAsking] = useState(false)
  const [deleting, setDeleting] = useState(false)
  // Separate from the store's `error`, which the settings form shows, so a failed deletion is told
  // beside its own button.
  const [error, setError] = useState('')
  const isMain = seedKind === 'main'
  const confirm = async () => {
    // The dialog goes first, as progress and failure are shown on and below the button behind it.
    setAsking(false)
    setDeleting(true)
    setError('')
    try {
      // Only the main channel is deleted with force. Failure can come back as an answer that is
      // not ok or as a throw, and both end up in `error`.
      const deletion = await deleteChannel(id, isMain ? { force: true } : undefined)
      if (deletion.ok) return closeSettingsModal()
      setError(deletion.detail || 'Failed to delete channel.')
    } catch (failure) {
      setError(errorMessage(failure))
    }
    // Reached only after a failure, to make the button usable again. Success has returned above
    // and leaves it busy while the modal closes.
    setDeleting(false)
  }
  return (
    <div className="channel-delete">
      <Button
        kind="danger"
        title={isMain ? 'Force delete the seeded #main channel' : 'Delete this channel'}
        busy={deleting && 'Deleting…'}
        onClick={() => setAsking(true)}
      >
        Delete channel
      </Button>
      {error && <Note tone="warn">{error}</Note>}
      <ConfirmDialog
        open={asking}
        title={`Delete channel "#${name}"?`}
        verb="Delete"
        onConfirm={() => void confirm()}
        onCancel={() => setAsking(false)}
      >
        <p>All messages, reactions, and threads in this channel will be permanently removed.</p>
        {seedKind && <p>{WARNINGS[seedKind]}</p>}
        <p>This cannot be undone.</p>
      </ConfirmDialog>
    </div>
  )
}
