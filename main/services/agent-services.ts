/** The agents: who they are, what they run on and how the computer stays awake for them. */
import { homedir } from 'node:os'
import { answerAgentFileRequests } from '../agents/files/agent-file-requests.ts'
import { AgentFiles } from '../agents/files/agent-files.ts'
import { EditedNotes } from '../agents/files/edited-notes.ts'
import { AgentManager } from '../agents/manager/agent-manager.ts'
import { answerAgentRequests } from '../agents/manager/data/agent-requests.ts'
import { AgentSprites } from '../agents/manager/data/agent-sprites.ts'
import type { ManagerServices } from '../agents/manager/manager-parts.ts'
import { RunsElsewhere } from '../agents/manager/triggers/runs-elsewhere.ts'
import { OutputVerification } from '../agents/manager/verification/output-verification.ts'
import { VerifierCli } from '../agents/manager/verification/verifier-cli.ts'
import { LocalCliRunner } from '../agents/runtime/clis/local-cli-runner.ts'
import { RunBriefs } from '../agents/runtime/playbook/run-briefs.ts'
import { answerAgentSkillRequests } from '../agents/runtime/skills/agent-skill-requests.ts'
import { AgentSkillStore } from '../agents/runtime/skills/agent-skill-store.ts'
import { GuardedSkillWrites } from '../agents/runtime/skills/guarded-skill-writes.ts'
import { SkillSelfMaintenance } from '../agents/runtime/skills/skill-self-maintenance.ts'
import { AgentSopStore } from '../agents/runtime/sops/agent-sop-store.ts'
import { SopManager } from '../agents/runtime/sops/sop-manager.ts'
import { answerSopRequests } from '../agents/runtime/sops/sop-requests.ts'
import type { Frame } from '../app/frame.ts'
import { MainProcessToolServer } from '../app/main-process-tool-server.ts'
import { SideBackends } from '../app/side-backends.ts'
import type { LocalExecutors } from '../cli/local-runs/local-executors.ts'
import type { CliProcesses } from '../cli/processes/cli-processes.ts'
import type { TarvioEngine } from '../engine/index.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { createMacPower } from './mac-power.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

/**
 * Picked from ManagerServices because these fields are passed on to the AgentManager by spread, so
 * their types cannot drift apart from what it expects.
 */
type Dependencies = Pick<
  ManagerServices,
  | 'organisationMemories'
  | 'memorySync'
  | 'agentSections'
  | 'orgBoard'
  | 'agentDeliveries'
  | 'deliveryThreads'
  | 'orgChart'
  | 'embedText'
  | 'traceStore'
  | 'others'
  | 'broadcastToWindows'
> & {
  frame: Frame
  programs: LocalPrograms
  signIns: CliSignIns
  cliProcesses: CliProcesses
  localExecutors: LocalExecutors
  models: ModelServices
}

/**
 * frame and models are taken out and the rest travels on by spread. A part that spreads
 * dependencies therefore does not get frame with it and has to be handed it by name, as
 * createMacPower is.
 */
export function createAgentServices({ frame, models, ...dependencies }: Dependencies) {
  const { accounts, logMain: log } = frame
  const now = Date.now
  // A function rather than a path, so the folder can be worked out at the time of use and follow a
  // change of account. The folder of mainProcessToolServer below is, by contrast, worked out once
  // when that server is created.
  const locateAgentsFolder = () => accounts.getAccountTarvioPath('agents')
  const agentSprites = new AgentSprites({
    locateAgentsFolder,
    appFolder: frame.shell.app.appFolder,
    homeFolder: homedir(),
    log,
  })
  const logAgents = (message: string) => frame.log('agents', message)
  // Created ahead of outputVerification, which needs it, and returned as well, because the
  // organisation services reach the same instance through askCli.
  const verifierCli = new VerifierCli({ ...dependencies, homeFolder: homedir(), now, log: logAgents })
  const outputVerification = new OutputVerification({
    ...models,
    verifierCli,
    log: logAgents,
  })
  // Where names overlap, models win over dependencies, and the entries after both spreads win over
  // either.
  const agentManager = new AgentManager({
    agentSprites,
    ...dependencies,
    ...models,
    accounts,
    outputVerification,
    holdSingleInstance: () => frame.shell.app.holdSingleInstance(),
    now,
    log: logAgents,
  })
  // guardedSkillWrites and skillSelfMaintenance below work on this one instance, which is also
  // returned, so they share whatever state the store holds.
  const agentSkillStore = new AgentSkillStore({ locateAgentsFolder, now, log })
  // Takes the finished agentManager and is in turn called by agentFiles, so it is created between
  // the two.
  const editedNotes = new EditedNotes({ ...dependencies, agentManager, locateAgentsFolder, now })
  return {
    agentManager,
    agentSprites,
    editedNotes,
    runsElsewhere: new RunsElsewhere({ ...dependencies, now }),
    sideBackends: new SideBackends(frame.shell.app.appFolder, log),
    outputVerification,
    verifierCli,
    localCliRunner: new LocalCliRunner({ ...dependencies, ...models }),
    sopManager: new SopManager({ locateDepartmentsFolder: () => accounts.getAccountTarvioPath('departments') }),
    agentSopStore: new AgentSopStore({ locateAgentsFolder, log }),
    agentSkillStore,
    guardedSkillWrites: new GuardedSkillWrites({ agentSkillStore, now }),
    skillSelfMaintenance: new SkillSelfMaintenance({ agentSkillStore, now }),
    agentFiles: new AgentFiles({
      locateAgentsFolder,
      // This is the link by which a change that AgentFiles reports reaches editedNotes, with the
      // agent and the path it concerns.
      onChange: (agentId, path) => editedNotes.followFile(agentId, path),
      log: (message) => frame.log('agent-fs', message),
    }),
    runBriefs: new RunBriefs({ ...models, now }),
    mainProcessToolServer: new MainProcessToolServer({ folder: accounts.getTarvioHome(), log }),
    ...createMacPower({ ...dependencies, frame, agentManager }),
  }
}

/**
 * Built on the return type above, so a part added there is available to the page answers at once.
 * agentSections and tarvioEngine are not made by createAgentServices and are therefore named
 * separately.
 */
type AgentPages = ServedPages &
  ReturnType<typeof createAgentServices> &
  Pick<ManagerServices, 'agentSections'> & { tarvioEngine: TarvioEngine }

/**
 * Needs the complete services, since the overlay and the chat engine are created well after the
 * agents. createServices therefore calls it at its end.
 */
export function serveAgentPages(services: AgentPages): void {
  const { frame, pageCalls, overlay } = services
  answerAgentRequests(pageCalls, {
    ...services,
    accounts: frame.accounts,
    showOverlay: () => overlay.revealWindow('dashboard prompt'),
    now: Date.now,
    log: frame.logMain,
  })
  answerAgentSkillRequests(pageCalls.answer, services)
  // The log passed here is frame.log, which takes an area name before the message, unlike the
  // logMain given to answerAgentRequests.
  answerAgentFileRequests(pageCalls, { ...services, system: frame.shell.system, log: frame.log })
  answerSopRequests(pageCalls.answer, services.sopManager)
}
