import { icons } from '../../kit/index.ts'
import { type MessagingService, SERVICE_NAMES } from './messaging-texts.ts'

const LOGOS = { telegram: icons.telegram, whatsapp: icons.whatsApp, slack: icons.slack }

export function ServiceLogo({ service }: { service: MessagingService }) {
  const Logo = LOGOS[service]
  return <Logo size={22} weight="fill" role="img" aria-hidden={false} aria-label={SERVICE_NAMES[service]} />
}

/** The service that an account such as "telegram:default" belongs to. */
export function serviceOf(accountId: string): MessagingService | null {
  const service = accountId.split(':', 1)[0]!
  return Object.hasOwn(SERVICE_NAMES, service) ? (service as MessagingService) : null
}
