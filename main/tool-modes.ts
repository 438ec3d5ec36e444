/**
 * The composition root of the processes that serve one client or run one command; most are started by a coding CLI and have
 * to answer at once. So each loads what it serves and nothing else of the app.
 */
import { homedir } from 'node:os'
import { errorMessage } from '../window-bridge/result.ts'
import type { Frame } from './app/frame.ts'
import { readCommandWords, type ToolMode } from './app/run-mode.ts'
import { requireNobodyElse } from './mcp-stdio/same-account.ts'
import { getVaultRpcSocketPath, isVaultMcpEnabled } from './vault/vault-settings.ts'

/** Returns when the client has gone or the command has run, and then ends the process. */
export async function runToolMode(mode: ToolMode, frame: Frame): Promise<void> {
  // Each mode ends here in one of two ways: code 0 leaves through quit, anything else through
  // exit, which takes the code along. A failure while loading a module or serving lands in the
  // catch below, so no mode needs error handling of its own.
  const { app } = frame.shell
  try {
    const exitCode = await serve(mode, frame)
    if (exitCode === 0) app.quit()
    else app.exit(exitCode)
  } catch (error) {
    // Goes to stderr because stdout belongs to the conversation with the client in the modes that
    // serve one; a stray line there would break it.
    console.error(errorMessage(error))
    app.exit(mode === 'native-host' ? 0 : 1) // the browser takes any other code for a crash
  }
}

/**
 * The serving modes return 0 once their server has finished, and trouble reaches the caller as an
 * exception. Only a typed command picks its own exit code. There is no default case, so under
 * strict type checks a mode added to ToolMode without a case here does not compile.
 */
async function serve(mode: ToolMode, frame: Frame): Promise<number> {
  switch (mode) {
    case 'native-host':
      await serveBrowserExtension(frame)
      return 0
    case 'connectors-mcp':
      await serveConnectors(frame)
      return 0
    case 'capabilities-mcp':
      await serveCapabilities(frame)
      return 0
    case 'cua-mcp':
      await serveDesktopAndAgents(frame)
      return 0
    case 'vault-mcp':
      await serveVault(frame)
      return 0
    case 'cli':
      return runCommand(frame)
  }
}

async function serveBrowserExtension({ log }: Frame) {
  const { runChromeNativeHost } = await import('./browser/extension/native-host.ts')
  await runChromeNativeHost({
    homeFolder: homedir(),
    input: process.stdin,
    output: process.stdout,
    // Messages go to the log, since stdout is already taken as the channel to the browser.
    log: (message) => log('chrome-native-host', message),
  })
}

/**
 * Compares the account this process was started for, named in its environment, with the one signed
 * in now. The second is passed as a function, so that it is read at the time of the check and not
 * when the server is put together.
 */
function requireOwnAccount({ accounts }: Frame) {
  requireNobodyElse(process.env.TARVIO_CLERK_USER_ID, () => accounts.readSignedInUserId())
}

async function serveConnectors(frame: Frame) {
  const { shell, attempt } = frame
  const { createConnectorServices } = await import('./services/connector-services.ts')
  const { runConnectorsMcpServer } = await import('./connectors/connectors-mcp-server.ts')
  // The empty function stands after the spread, so it wins over anything of that name in the
  // frame: nothing is broadcast from this process.
  const connectors = createConnectorServices({ ...frame, broadcastToWindows() {} })
  // Registered before the server starts, because the call below returns only when the client has
  // gone. Sign-ins and connections each get their own attempt and their own message.
  shell.app.onWillQuit(() => {
    attempt('[mcp] sign-ins did not stop', () => connectors.mcpOAuthManager.shutdown())
    attempt('[mcp] connections did not close', () => connectors.mcpClient.closeAll())
  })
  await runConnectorsMcpServer({
    ...connectors,
    // Passed as a hook and not run once at the start: the process can outlive a change of account
    // in the app.
    beforeCall: () => requireOwnAccount(frame),
    // Left to the listing of tools, so that the start does not wait for the custom servers.
    beforeListTools: () => connectors.customMcpServers.hydrateCustomMcpServers(),
    version: shell.app.version,
    input: process.stdin,
    output: process.stdout,
  })
}

async function serveCapabilities(frame: Frame) {
  const { CliSignIns } = await import('./programs/cli-sign-ins.ts')
  const { LocalPrograms } = await import('./programs/local-programs.ts')
  const { createModelServices } = await import('./services/model-services.ts')
  const { runTarvioCapabilitiesMcpServer } = await import('./media/capabilities-mcp-server.ts')
  const device = { homeFolder: homedir(), environment: process.env }
  const programs = new LocalPrograms({ ...device, log: () => {} })
  const signIns = new CliSignIns({ ...device, programs })
  const { media, providerManager, customApiStore } = createModelServices({ frame, programs, signIns })
  await runTarvioCapabilitiesMcpServer({
    media,
    // The order counts. The account is checked first, so a refusal that throws leaves the
    // providers untouched; then they are reset for the account, and only after that are the custom
    // endpoints registered, on top of the fresh state. The store is asked for its list on each
    // call.
    ensureMediaProviders() {
      requireOwnAccount(frame)
      providerManager.resetForAccountProfile()
      for (const endpoint of customApiStore.list()) providerManager.registerCustomApi(endpoint)
    },
    serverVersion: frame.shell.app.version,
    input: process.stdin,
    output: process.stdout,
  })
}

/** The agents and channels are in the running app; the desktop is worked from here. */
async function serveDesktopAndAgents(frame: Frame) {
  const { accounts, shell } = frame
  const { runTarvioCuaMcpServer } = await import('./local-bridge/cua-mcp-server.ts')
  await runTarvioCuaMcpServer({
    folder: accounts.getTarvioHome(),
    environment: process.env,
    serverVersion: shell.app.version,
    // A function again, so that the server can ask anew while it runs.
    readSignedInUserId: () => accounts.readSignedInUserId(),
    // Nothing for the desktop is imported or built until the server calls this.
    createDesktopTools: () => createDesktopTools(frame),
    log: (message) => frame.log('cua-mcp', message),
    input: process.stdin,
    output: process.stdout,
  })
}

/**
 * Builds from the bottom up: programs, then the helpers that need them, then the desktop, then the
 * window texts that read its windows. Each call makes a new desktop and adds another quit handler,
 * so a caller should keep the result and not ask again.
 */
async function createDesktopTools({ shell, log }: Frame) {
  const { LocalPrograms } = await import('./programs/local-programs.ts')
  const { HelperPrograms } = await import('./computer-use/helper-programs.ts')
  const { createUserDesktop } = await import('./computer-use/desktop/user-desktop.ts')
  const { WindowTexts } = await import('./cli/window-texts/window-texts.ts')
  const { DesktopMcpTools } = await import('./computer-use/mcp/desktop-mcp-tools.ts')
  const { env: environment, platform } = process
  const tell = (message: string) => log('cua-mcp', message)
  const programs = new LocalPrograms({ homeFolder: homedir(), environment, log: tell })
  const helpers = new HelperPrograms({ app: shell.app, programs, platform })
  const desktop = createUserDesktop({
    shell,
    helpers,
    programs,
    recordDaemonPid() {}, // it ends with this process
    environment,
    platform,
    log: tell,
  })
  shell.app.onWillQuit(() => desktop.close())
  const windowTexts = new WindowTexts({ programs, windows: desktop.windows, log: tell })
  return new DesktopMcpTools({
    ...desktop,
    // Stands after the spread, so this version is used even if the desktop brings one of the same
    // name.
    extractAccessibilityTree: (appName) => windowTexts.extractAccessibilityTree(appName),
    log: tell,
  })
}

/** The memories themselves are in the running app. */
async function serveVault({ accounts, shell }: Frame) {
  const { runTarvioVaultMcpServer } = await import('./vault/vault-mcp-server.ts')
  await runTarvioVaultMcpServer({
    socketPath: getVaultRpcSocketPath(process.env, homedir()),
    serverVersion: shell.app.version,
    readSignedInUserId: () => accounts.readSignedInUserId(),
    input: process.stdin,
    output: process.stdout,
  })
}

async function runCommand({ accounts, shell }: Frame): Promise<number> {
  // Typed in a terminal, a command means the account that is signed in to the app. The variable may name the device's folder,
  // which holds the saved profile, or already an account's, which holds none.
  const saved = accounts.readSavedProfile()
  // With a saved profile, that one is applied. With none and no variable, the missing profile is
  // applied too. With none but the variable set, the environment stays as it was given. This has
  // to come before the data path and process.env are read for the command below.
  if (saved || !process.env.TARVIO_USER_DATA_PATH) accounts.applyProfileEnv(saved)
  const { CliMcpConfig } = await import('./cli/mcp-config.ts')
  const { runCli } = await import('./command-line/run-cli.ts')
  const { exitCode, stdout } = runCli(readCommandWords(process.argv), {
    userDataPath: accounts.getAccountUserDataRoot(),
    mcpConfig: new CliMcpConfig({
      app: shell.app,
      vaultEnabled: isVaultMcpEnabled(process.env),
      environment: process.env,
      homeFolder: homedir(),
    }),
  })
  // Waits until the text is handed over: writes to a pipe can be asynchronous, and ending the
  // process right away could cut them off. A missing line break is added, so "done" becomes
  // "done\n", while "done\n" stays as it is.
  await new Promise((written) => process.stdout.write(stdout.endsWith('\n') ? stdout : `${stdout}\n`, written))
  return exitCode
}
