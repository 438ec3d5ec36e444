/** Orbs: small apps that the assistant writes. */
import { errorMessage } from '../../window-bridge/result.ts'
import type { Frame } from '../app/frame.ts'
import { OrbGeneration } from '../extensions/orbs/orb-generation.ts'
import { OrbHost } from '../extensions/orbs/orb-host.ts'
import { answerOrbRequests } from '../extensions/orbs/orb-requests.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

/**
 * Taken from the constructor itself, so the types of the picked services stay in step with what
 * `OrbHost` accepts.
 */
type HostDependencies = ConstructorParameters<typeof OrbHost>[0]
type Given = 'embedText' | 'connectorManager' | 'connectorSignIns' | 'connectedApps' | 'pipedream' | 'captureScreen'
type Dependencies = Pick<HostDependencies, Given> & { frame: Frame; models: ModelServices }

/**
 * `others` holds exactly the services named in `Given`; they go to the host unchanged, while the
 * models go to the generation.
 */
export function createOrbServices({ frame, models, ...others }: Dependencies) {
  const { shell, accounts } = frame
  // Joins message and error with a space: "Save failed" and an error text "disk full" give "Save
  // failed disk full".
  const logError = (message: string, error: unknown) => frame.log('orbs', `${message} ${errorMessage(error)}`)
  return {
    orbHost: new OrbHost({
      ...others,
      system: shell.system,
      scriptCommand: shell.app.scriptCommand,
      getUserDataRoot: () => accounts.getAccountUserDataRoot(),
      logError,
    }),
    orbGeneration: new OrbGeneration({ ...models, logError }),
    logOrbError: logError,
  }
}

export function serveOrbPages(services: ServedPages & ReturnType<typeof createOrbServices>): void {
  // Spreading copies own properties only, so the functions of `pageCalls` must not be prototype
  // methods. `logError` is set last under the name that the handlers expect.
  answerOrbRequests({ ...services.pageCalls, ...services, logError: services.logOrbError })
}
