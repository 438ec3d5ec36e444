import { BlockList, isIP } from 'node:net'
import { PRIVATE_NAMES } from '../../window-bridge/private-names.ts'
import { outsideAddress } from '../outside-address.ts'

const ICON_SERVICE = 'https://www.google.com/s2/favicons'
const ICON_SIZE = '64'

const PRIVATE_ADDRESSES = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  PRIVATE_ADDRESSES.addSubnet(network, prefix)
}
for (const [network, prefix] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
] as const) {
  PRIVATE_ADDRESSES.addSubnet(network, prefix, 'ipv6')
}

/** Where a public service has the icon of an address's site; null for what is no address. */
export function siteIconAddress(address: string): string | null {
  if (!URL.canParse(address)) return null
  const { hostname } = new URL(address)
  return `${outsideAddress(ICON_SERVICE)}?${new URLSearchParams({ domain: hostname, sz: ICON_SIZE })}`
}

/** The icon service must not learn the names of hosts in the user's own network. */
export function isOnPrivateHost(address: string): boolean {
  if (!URL.canParse(address)) return true
  const host = new URL(address).hostname.replace(/^\[|\]$|\.$/g, '')
  const family = isIP(host)
  if (family) return PRIVATE_ADDRESSES.check(host, family === 6 ? 'ipv6' : 'ipv4')
  return PRIVATE_NAMES.test(host)
}
