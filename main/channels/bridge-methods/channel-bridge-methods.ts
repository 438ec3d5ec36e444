/** What agents outside the main process can do in the channels, under the names by which they call it. */
import { type ActiveTaskMethodDependencies, createActiveTaskMethods } from './active-task-methods.ts'
import { type ChannelFileMethodDependencies, createChannelFileMethods } from './channel-file-methods.ts'
import { type ChannelMethodDependencies, createChannelMethods } from './channel-methods.ts'
import { createDeliberationMethods, type DeliberationMethodDependencies } from './deliberation-methods.ts'

type Dependencies = ChannelMethodDependencies &
  ActiveTaskMethodDependencies &
  ChannelFileMethodDependencies &
  DeliberationMethodDependencies

export function createChannelBridgeMethods(dependencies: Dependencies) {
  return {
    ...createChannelMethods(dependencies),
    ...createActiveTaskMethods(dependencies),
    ...createChannelFileMethods(dependencies),
    ...createDeliberationMethods(dependencies),
  }
}
