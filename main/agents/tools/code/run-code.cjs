/**
 * Runs code that an agent has written, in a process that holds nothing of the app's. Reads a request from its input; the answer
 * is the last line of its output.
 */
const { Console } = require('node:console')
const { readFileSync } = require('node:fs')
const { createRequire } = require('node:module')
const { inspect } = require('node:util')
const vm = require('node:vm')

const LOAD_TIMEOUT_MS = 2_000
const MODULES_OF_CODE = ['path', 'url', 'querystring', 'crypto', 'util', 'buffer']
const NAMES_OF_CODE =
  'JSON Math Date parseInt parseFloat String Number Boolean Array Object Map Set RegExp Error Promise setTimeout clearTimeout'.split(
    ' ',
  )

const { exit } = process
const write = process.stdout.write.bind(process.stdout)

/** @typedef {{ kind: 'code', code: string } | { kind: 'look' | 'call', path: string, text: string, args?: object }} Request */

/** @type {Request} */
const request = JSON.parse(readFileSync(0, 'utf8'))

// With these, the code could end the app, or make it take orders from any program.
for (const name of ['kill', '_kill', '_debugProcess', '_debugEnd']) Reflect.deleteProperty(process, name)
refuseLocalSockets()
process.on('uncaughtException', (error) => answer({ crash: describe(error) }))
void (request.kind === 'code' ? runCode(request.code) : runTool(request)).then(answer)

/**
 * Behind them are programs that do what they are told, such as the user's session, and the memories of all agents. All that Node
 * does before it asks the system could be changed or tricked by the code.
 */
function refuseLocalSockets() {
  const pipe = Reflect.get(process.stdout, '_handle') // of the same kind as each local socket
  const refuse = () => {
    throw new Error('Access to local sockets has been restricted')
  }
  Object.assign(pipe.constructor.prototype, { connect: refuse, bind: refuse })
}

/** @param {string} code */
async function runCode(code) {
  /** @type {string[]} */
  const logs = []
  const note =
    (/** @type {string} */ mark) =>
    (/** @type {unknown[]} */ ...values) => {
      logs.push(mark + values.map(toText).join(' '))
    }
  const console = { log: note(''), error: note('[ERROR] '), warn: note('[WARN] ') }
  try {
    const given = NAMES_OF_CODE.map((name) => Reflect.get(globalThis, name))
    const run = new Function('require', 'console', ...NAMES_OF_CODE, code)
    const value = await run(requireForCode, console, ...given)
    return { logs, result: toText(value ?? '') }
  } catch (error) {
    return { logs, error: describe(error) }
  }
}

/** An object as Node prints it, else "[object Object]" would be all that is seen of it. */
function toText(/** @type {unknown} */ value) {
  const isObject = typeof value === 'object' && value !== null && !(value instanceof Error)
  return isObject ? inspect(value, { depth: null, maxArrayLength: 1_000, maxStringLength: null }) : String(value)
}

/** @param {string} name */
function requireForCode(name) {
  if (!MODULES_OF_CODE.includes(name)) throw new Error(`Module "${name}" is not allowed`)
  return require(name)
}

/** @param {Extract<Request, { path: string }>} request */
async function runTool({ kind, path, text, args }) {
  globalThis.console = new Console(process.stderr) // the output is for the answer
  try {
    const run = loadTool(path, text)
    if (kind === 'look') return { isFunction: typeof run === 'function' }
    if (typeof run !== 'function') throw new Error('The file does not export a function')
    const value = await run(args)
    return { result: typeof value === 'string' ? value : (JSON.stringify(value) ?? '') }
  } catch (error) {
    return { error: describe(error) }
  }
}

/**
 * As a CommonJS module. The limit is for its code only: a busy computer may take longer to start this process.
 * @param {string} path
 * @param {string} text
 */
function loadTool(path, text) {
  const module = { exports: /** @type {unknown} */ ({}) }
  const names = ['exports', 'require', 'module']
  const options = { filename: path, importModuleDynamically: vm.constants.USE_MAIN_CONTEXT_DEFAULT_LOADER }
  const load = vm.compileFunction(text, names, options)
  Reflect.set(globalThis, 'load', () => load(module.exports, createRequire(path), module))
  vm.runInThisContext('load()', { timeout: LOAD_TIMEOUT_MS })
  Reflect.deleteProperty(globalThis, 'load')
  return module.exports
}

/** @param {unknown} error */
function describe(error) {
  return error instanceof Error ? error.message : String(error)
}

/** @param {object} message */
function answer(message) {
  process.removeAllListeners('exit')
  write(`\n${JSON.stringify(message)}\n`, () => exit(0))
}
