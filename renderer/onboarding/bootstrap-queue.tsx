/*
 * Lists the install jobs with a count of the finished ones, and lets the user start those that
 * canStartJob permits. The jobs come in from the parent and are drawn in the order given. A click
 * in a row goes up through onStart to onStartJob with the job's id; nothing is changed here, so a
 * row looks different only once the parent passes new jobs.
 */
import type { ReactNode } from 'react'
import type { BootstrapJobId, BootstrapJobView } from '../../window-bridge/onboarding.ts'
import { IS_MAC } from '../is-mac.ts'
import { IconButton, icons, OneLine, Progress, ScrollArea, Spinner } from '../kit/index.ts'
import { ClaudeLogoMark, GeminiLogoMark, OpenAILogoMark } from '../logos/index.ts'
import { canStartJob, isCompleteBootstrapStatus } from './bootstrap-jobs.ts'
import { bootstrapQueueTexts as texts } from './texts.ts'
import './bootstrap-queue.css'

type BootstrapQueueProps = { jobs: BootstrapJobView[]; onStartJob: (jobId: BootstrapJobId) => void }

export function BootstrapQueue({ jobs, onStartJob }: BootstrapQueueProps) {
  // Skipped jobs count as finished, failed ones do not: of six jobs with two succeeded, one
  // skipped and one failed, the header says 3/6.
  const finished = jobs.filter(({ status }) => isCompleteBootstrapStatus(status)).length
  return (
    <section className="bootstrap-queue" aria-label={texts.label}>
      <header>
        <div>
          <small className="step-label">{texts.label}</small>
          <h2>{texts.headline}</h2>
        </div>
        <code>
          {finished}/{jobs.length}
        </code>
      </header>
      <ScrollArea>
        {jobs.map((job) => (
          <JobRow key={job.id} job={job} onStart={() => onStartJob(job.id)} />
        ))}
      </ScrollArea>
    </section>
  )
}

/**
 * A job without an entry gets an empty span in place of a logo.
 */
const vendorLogos: Partial<Record<BootstrapJobId, ReactNode>> = {
  'install-claude-code': <ClaudeLogoMark size={14} />,
  'install-codex': <OpenAILogoMark size={14} />,
  'install-gemini': <GeminiLogoMark size={14} />,
}

function JobRow({ job, onStart }: { job: BootstrapJobView; onStart: () => void }) {
  // The id stands in for a missing label. Of the texts, an error goes before the message, and
  // empty ones are passed over. A progress of 0 still draws the bar, since only undefined hides
  // it; 40 percent reaches Progress as 0.4.
  const { id, label = id, status, message, error, progress, requiresTerminal } = job
  return (
    <div className="bootstrap-job">
      {vendorLogos[id] ?? <span className="bootstrap-job-tool" />}
      <div className="bootstrap-job-text">
        <div>
          <OneLine>{label}</OneLine>
          <span className="bootstrap-job-status" data-status={status}>
            <StatusGlyph status={status} /> {texts.status[status]}
          </span>
        </div>
        <OneLine>{error || message || texts.noDetail}</OneLine>
        {progress !== undefined && (
          <Progress
            height={2}
            label={`${label} ${texts.progress}`}
            value={progress / 100}
            failed={status === 'failed'}
          />
        )}
      </div>
      {canStartJob(job) && (
        <IconButton
          place="row"
          icon={requiresTerminal && IS_MAC ? icons.terminal : icons.start}
          label={`${texts.start} ${label}`}
          onClick={onStart}
        />
      )}
    </div>
  )
}

/**
 * Whatever passes all four checks, such as a queued job, gets the plain waiting mark.
 */
function StatusGlyph({ status }: { status: BootstrapJobView['status'] }) {
  if (isCompleteBootstrapStatus(status)) return <icons.check size={12} weight="bold" />
  if (status === 'failed') return <icons.failed size={12} />
  if (status === 'waiting-for-user') return <icons.terminal size={12} />
  if (status === 'running') return <Spinner size={12} />
  return <span className="bootstrap-job-waiting" />
}
