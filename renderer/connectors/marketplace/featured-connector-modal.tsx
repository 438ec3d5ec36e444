/*
 * Connects one featured MCP server through the `tarvio` bridge. A server with a direct address
 * needs one press; for the others `PasteSteps` opens a setup page and collects the address, which
 * is checked against the server's own pattern. The pasted text lives in the modal, because its
 * button depends on it, while `PasteSteps` keeps only whether the setup was opened.
 */
import { useMemo, useState } from 'react'
import type { FeaturedMcpConnectorItem } from '../../../window-bridge/mcp-servers.ts'
import { Button, Field, LogoOrLetter, Modal, Note, StepHeading } from '../../kit/index.ts'
import { useConnectorIcons } from '../../stores.ts'
import { getConnectorIcon } from '../icons/icon-cache.ts'
import { useAttempt } from './use-attempt.ts'
import './connector-dialogs.css'

type ModalProps = { featured: FeaturedMcpConnectorItem; onClose: () => void; onAdded: () => void }

/**
 * Leads through the setup of a known MCP server. Some have one address for all users; others give each user an address,
 * which is pasted here.
 */
export function FeaturedConnectorModal({ featured, onClose, onAdded }: ModalProps) {
  const { id, name, description, logoUrl, directMcpUrl, connected, mcpUrlHelp } = featured
  const known = useConnectorIcons((state) => getConnectorIcon(name, state.iconMap))
  const [pastedUrl, setPastedUrl] = useState('')
  const { busy, error, attempt } = useAttempt()
  // Compiled again only when `featured` changes, not at each key in the field.
  const addressPattern = useMemo(() => readPattern(featured), [featured])
  const mcpUrl = pastedUrl.trim()
  // A direct address needs nothing pasted. Otherwise the text must not be empty, which matters for
  // a pattern such as `.*` that would accept nothing at all, and it must match. With an unreadable
  // pattern the comparison with `true` fails and the button stays disabled.
  const canConnect = Boolean(directMcpUrl) || (mcpUrl !== '' && addressPattern?.test(mcpUrl) === true)
  // For a direct address the id alone is sent; only a pasted address travels along, trimmed as it
  // was tested.
  const connect = () =>
    attempt(
      tarvio.featuredAdd(directMcpUrl ? { id } : { id, mcpUrl }),
      { failed: 'Connection failed.', broken: 'Unexpected error.' },
      (isShown) => {
        // Runs even when `isShown` is false, so the page behind can refresh although this dialog
        // is not to be closed.
        onAdded()
        if (isShown) onClose()
      },
    )
  return (
    <Modal
      icon={<LogoOrLetter pictures={[known, logoUrl]} name={name} size={32} />}
      title={`Connect ${name}`}
      subtitle={description}
      backdrop="blur"
      onBackdropClick={onClose}
      onEscape={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="primary" disabled={!canConnect} busy={busy && 'Connecting…'} onClick={() => void connect()}>
            {directMcpUrl && connected ? 'Reconnect' : 'Connect'}
          </Button>
        </>
      }
    >
      <div className="connector-dialog">
        {directMcpUrl ? (
          <>
            <StepHeading step={1} active done={false}>
              Authenticate with {name}
            </StepHeading>
            <p>{mcpUrlHelp}</p>
          </>
        ) : (
          <PasteSteps featured={featured} url={pastedUrl} onChange={setPastedUrl} />
        )}
        {error && <Note tone="warn">{error}</Note>}
        <p>{name} hosts authentication and token refresh. Tarvio never sees your password.</p>
      </div>
    </Modal>
  )
}

type StepsProps = { featured: FeaturedMcpConnectorItem; url: string; onChange: (url: string) => void }

/**
 * `url` is the raw text, spaces included, so the field shows exactly what was typed; the modal
 * trims its own copy.
 */
function PasteSteps({ featured: { id, name, mcpUrlHelp, mcpUrlExample }, url, onChange }: StepsProps) {
  const [isOpened, setOpened] = useState(false)
  // Separate from the attempt in the modal, so trouble with the setup page shows under step 1 and
  // leaves the state of connecting alone.
  const { error, attempt } = useAttempt()
  const texts = { failed: 'Could not open the setup page.', broken: 'Unexpected error opening setup.' }
  // The step moves on in the callback handed to `attempt`, not at the press. Step 2 only looks
  // inactive before that: its field already takes an address, for someone who has one at hand.
  const openSetup = () => attempt(tarvio.featuredOpenSetup(id), texts, () => setOpened(true))
  return (
    <>
      <StepHeading step={1} active={!isOpened} done={isOpened}>
        Sign in to {name}
      </StepHeading>
      <p>Open {name}'s setup page in your browser. Sign in and authorize Tarvio to access your account.</p>
      <Button kind={isOpened ? 'secondary' : 'primary'} onClick={() => void openSetup()}>
        {isOpened ? 'Reopen' : 'Open'} {name} setup
      </Button>
      {error && <Note tone="warn">{error}</Note>}
      <StepHeading step={2} active={isOpened} done={false}>
        Paste your MCP URL
      </StepHeading>
      <p>{mcpUrlHelp}</p>
      <Field
        label="MCP URL"
        placeholder={mcpUrlExample}
        value={url}
        onChange={(event) => onChange(event.target.value)}
        spellCheck={false}
      />
    </>
  )
}

/** null when it is no pattern. One with the flag `g` or `y` would answer every second time. */
function readPattern({ pattern, flags }: FeaturedMcpConnectorItem): RegExp | null {
  try {
    // Flags of `gi` become `i`. The others are kept, since they change what matches and not where
    // the next test starts.
    return new RegExp(pattern, flags.replace(/[gy]/g, ''))
  } catch {
    // `RegExp` throws on a malformed pattern or unknown flags. Since this runs while the modal is
    // drawn, letting the error through would break the dialog instead of just leaving its button
    // disabled.
    return null
  }
}
