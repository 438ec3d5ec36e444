/*
 * Turns a queued job into the options its run is started with. Plain fields are copied, nested
 * values from the metadata are checked for their shape first, and whatever ends up undefined is
 * dropped. A malformed part therefore vanishes without an error while the rest still applies.
 */
import { isRecord, isText, recordOf } from '../../../../window-bridge/shapes.ts'
import { isExternalContext } from '../../../engine/index.ts'
import type { RunJob } from '../queue/run-job.ts'
import type { RunTaskOptions } from './run-task-options.ts'

const isReplyToDelivery = recordOf<NonNullable<RunTaskOptions['replyToDelivery']>>({ id: isText, threadId: isText })
const isTaskCheckin = recordOf<NonNullable<RunTaskOptions['taskCheckin']>>({
  taskId: isText,
  channelId: isText,
  channelName: isText,
  description: isText,
})

/** What a run needs beyond the fields of its job travels in the job's metadata. What is not understood there is left out. */
export function readRunTaskOptions(job: RunJob): RunTaskOptions {
  const { source, metadata = {} } = job
  const { replyToDelivery, taskCheckin } = metadata
  const channelContext = readChannelContext(metadata.channelContext)
  // The job's own context wins; the one in the metadata counts only when the first is missing or
  // malformed.
  const externalContext = [job.externalContext, metadata.externalContext].find(isExternalContext)
  // `firstAskedAt` is set from the second attempt on: with `attemptCount` 1 it is left out, with 2
  // it is `enqueuedAt`.
  const options = {
    source,
    requestedBy: job.requestedBy,
    messageChainDepth: job.messageChainDepth,
    replyToDelivery: isReplyToDelivery(replyToDelivery) ? replyToDelivery : undefined,
    channelContext,
    taskCheckin: isTaskCheckin(taskCheckin) ? taskCheckin : undefined,
    publishDelivery: metadata.publishDelivery === true,
    upstreamAgentId: job.upstreamAgentId,
    upstreamAgentName: job.upstreamAgentName,
    upstreamRunId: job.upstreamRunId,
    upstreamFinalReply: job.upstreamFinalReply,
    upstreamStatus: job.upstreamStatus,
    wakeChainDepth: job.wakeChainDepth,
    externalContext,
    firstAskedAt: job.attemptCount > 1 ? job.enqueuedAt : undefined,
  }
  // Only undefined goes; a depth of 0 and a `publishDelivery` of false stay.
  return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)) as RunTaskOptions
}

function readChannelContext(value: unknown): RunTaskOptions['channelContext'] {
  if (!isRecord(value)) return undefined
  const { channelId, messageId, channelName, parentMessageId, deliberationSessionId } = value
  // One missing field here costs the whole context, while a bad optional id below costs only its
  // own key.
  if (!isText(channelId) || !isText(messageId) || !isText(channelName)) return undefined
  return {
    channelId,
    messageId,
    channelName,
    ...(isText(parentMessageId) && { parentMessageId }),
    ...(isText(deliberationSessionId) && { deliberationSessionId }),
  }
}
