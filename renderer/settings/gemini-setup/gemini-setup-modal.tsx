import { AnimatePresence, motion } from 'motion/react'
import { useEffect, useState } from 'react'
import { openFile } from '../../chat/tools/open-file.ts'
import { appearances, Button, CopyButton, Modal, ScrollArea } from '../../kit/index.ts'
import { GeminiLogoMark } from '../../logos/index.ts'
import { createGeminiSetup, type GeminiSetupStage } from './gemini-setup.ts'
import './gemini-setup.css'

type GeminiSetupModalProps = { open: boolean; onClose: () => void }

/** Starts by itself when it opens. */
export function GeminiSetupModal({ open, onClose }: GeminiSetupModalProps) {
  const [useSetup] = useState(() => createGeminiSetup(tarvio))
  const { stage, error, fallback, run, cancel } = useSetup()
  useEffect(() => {
    if (!open) return
    void run()
    return cancel
  }, [open, run, cancel])

  const hasFailed = stage === 'error'
  const isDone = hasFailed || stage === 'success'
  return (
    <Modal
      open={open}
      width={hasFailed ? 560 : 440}
      backdrop="blur"
      onBackdropClick={isDone ? onClose : undefined}
      onEscape={() => isDone && onClose()}
      icon={<GeminiLogoMark size={18} />}
      title="Set up Gemini"
      subtitle="Gemini needs MCP enabled to use Tarvio's tools — we'll do that for you now."
      footer={
        <>
          {!isDone && <span className="gemini-setup-working">Working…</span>}
          {stage === 'success' && (
            <Button kind="primary" onClick={onClose}>
              Done
            </Button>
          )}
          {hasFailed && fallback && (
            <>
              <CopyButton text={fallback.jsonSnippet} label="Copy JSON" />
              <Button onClick={() => openFile(fallback.settingsPath)}>Open settings.json</Button>
            </>
          )}
          {hasFailed && (
            <Button kind="primary" onClick={run}>
              Retry
            </Button>
          )}
        </>
      }
    >
      <AnimatePresence mode="wait" initial={false}>
        <motion.div key={stage} className="gemini-setup" {...appearances.popUp.above}>
          {hasFailed ? (
            <>
              <p role="alert">{error}</p>
              {fallback && (
                <>
                  <p>
                    You can enable MCP manually by adding this block to <code>{fallback.settingsPath}</code>:
                  </p>
                  <ScrollArea className="gemini-setup-snippet">{fallback.jsonSnippet}</ScrollArea>
                </>
              )}
            </>
          ) : (
            <Steps {...PROGRESS[stage]} />
          )}
        </motion.div>
      </AnimatePresence>
    </Modal>
  )
}

type StepState = 'done' | 'active' | 'pending'
type Progress = { steps: [state: StepState, label: string][]; note: string }

const WRITE = 'Write MCP config to ~/.gemini/settings.json'
const VERIFY = 'Verify tarvio_cua + tarvio_connectors are registered'
const PROGRESS: Record<Exclude<GeminiSetupStage, 'error'>, Progress> = {
  enabling: {
    steps: [
      ['active', WRITE],
      ['pending', VERIFY],
    ],
    note: 'Enabling MCP…',
  },
  verifying: {
    steps: [
      ['done', WRITE],
      ['active', VERIFY],
    ],
    note: 'Verifying…',
  },
  success: {
    steps: [
      ['done', 'MCP config written'],
      ['done', 'tarvio_cua + tarvio_connectors verified'],
    ],
    note: "Gemini is ready. You can start a Gemini chat and use Tarvio's tools — browser control, connectors, agent spawning — with no extra setup.",
  },
}
const INDICATORS = { done: '✓', active: '•', pending: '○' }

function Steps({ steps, note }: Progress) {
  return (
    <>
      {steps.map(([state, label]) => (
        <div key={label} className="gemini-setup-step" data-state={state}>
          <span aria-hidden="true">{INDICATORS[state]}</span>
          {label}
        </div>
      ))}
      <p role="status">{note}</p>
    </>
  )
}
