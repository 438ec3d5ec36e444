/**
 * Who writes to an agent from Slack is not sitting at this computer. In such runs the agent's browser only reads, and only what
 * everybody on the web can.
 */
import { BlockList, isIPv4, isIPv6 } from 'node:net'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { type AgentTool, toolErrorResult } from '../runtime/run/tools/agent-tool.ts'

const READ_ONLY_BROWSE_ACTIONS = [
  'open',
  'navigate',
  'new_tab',
  'list_tabs',
  'focus_tab',
  'close_tab',
  'screenshot',
  'get_state',
  'extract_text',
  'extract_links',
  'scroll',
  'wait',
  'back',
  'forward',
  'session_info',
  'close',
]

const RESTRICTION =
  'Phone-channel safety: only read-only public-web actions are available. Form input, clicks, keypresses, script evaluation, local URLs, and private-network URLs are blocked.'
const REFUSAL =
  'Blocked for phone-channel safety: only read-only public-web browsing is available from external messages.'

export function restrictBrowsing(browseWeb: AgentTool): AgentTool {
  return {
    ...browseWeb,
    description: `${browseWeb.description} ${RESTRICTION}`,
    execute: async (toolCallId, params, signal) =>
      isReadOnlyBrowseCall(params) ? browseWeb.execute(toolCallId, params, signal) : toolErrorResult(REFUSAL),
  }
}

export function isReadOnlyBrowseCall(params: unknown): boolean {
  return (
    isRecord(params) &&
    typeof params.action === 'string' &&
    READ_ONLY_BROWSE_ACTIONS.includes(params.action) &&
    isPublicWebUrl(params.url)
  )
}

/** An action without an address stays on its page. */
function isPublicWebUrl(url: unknown): boolean {
  if (url === undefined || url === '') return true
  if (typeof url !== 'string' || !URL.canParse(url)) return false
  const { protocol, hostname: written } = new URL(url)
  if (protocol !== 'http:' && protocol !== 'https:') return false
  const hostname = written.replace(/\.$/, '') // "localhost." is this computer as well
  if (hostname === 'localhost' || hostname.endsWith('.localhost')) return false
  if (isIPv4(hostname)) return !privateAddresses.check(hostname)
  const address = hostname.replace(/^\[|\]$/g, '')
  return !isIPv6(address) || !privateAddresses.check(address, 'ipv6')
}

const PRIVATE_IPV4: [network: string, prefix: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
]
/** IPv6 addresses that begin so end with an IPv4 address, which is the one that is reached. */
const IPV4_CARRIERS = ['::', '::ffff:', '64:ff9b::']

const privateAddresses = listPrivateAddresses()

function listPrivateAddresses(): BlockList {
  const addresses = new BlockList()
  for (const [network, prefix] of PRIVATE_IPV4) {
    addresses.addSubnet(network, prefix)
    for (const carrier of IPV4_CARRIERS) addresses.addSubnet(`${carrier}${network}`, 96 + prefix, 'ipv6')
    const [first, second] = network.split('.').map((part) => Number(part).toString(16).padStart(2, '0'))
    addresses.addSubnet(`2002:${first}${second}::`, 16 + prefix, 'ipv6')
  }
  addresses.addSubnet('fc00::', 7, 'ipv6')
  addresses.addSubnet('fe80::', 10, 'ipv6')
  return addresses
}
