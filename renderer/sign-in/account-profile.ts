/** Who somebody is, read from what the hosted sign-in service knows of them. */
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import type { SignInNotice } from '../../window-bridge/sign-in.ts'

export type AccountProfile = Omit<SignInNotice, 'jwt' | 'userId'>

/** The part of the service's user record that is read here. */
export type HostedUser = {
  id: string
  primaryEmailAddress: { emailAddress: string } | null
  emailAddresses: { emailAddress: string }[]
  fullName: string | null
  firstName: string | null
  lastName: string | null
  username: string | null
  imageUrl: string
}

/** Null when nothing is known. */
export function getClerkAccountProfile(user: HostedUser): AccountProfile | null {
  return toProfile({
    email: [user.primaryEmailAddress, ...user.emailAddresses].map((address) => address?.emailAddress),
    name: [user.fullName, joinNames(user.firstName, user.lastName), user.username],
    givenName: [user.firstName],
    pictureUrl: [user.imageUrl],
  })
}

/** From the claims of a session token; the main process and the worker check the token, the page only reads it. */
export function getClerkAccountProfileFromJwt(jwt: string): AccountProfile | null {
  const claims = decodeJwtPayload(jwt)
  if (!claims) return null
  const givenName = [claims.given_name, claims.first_name]
  const familyName = [claims.family_name, claims.last_name]
  return toProfile({
    email: [claims.email, claims.primary_email_address],
    name: [claims.name, claims.full_name, joinNames(firstText(givenName), firstText(familyName))],
    givenName,
    pictureUrl: [claims.picture, claims.image_url],
  })
}

export function getJwtSubject(jwt: string): string | null {
  return firstText([decodeJwtPayload(jwt)?.sub])
}

/** Between which times it holds, in milliseconds by the clock of the sign-in service. */
export function getJwtTimes(jwt: string): { from: number; to: number } {
  const { iat, exp } = decodeJwtPayload(jwt) ?? {}
  return { from: isNumber(iat) ? iat * 1_000 : 0, to: isNumber(exp) ? exp * 1_000 : Number.POSITIVE_INFINITY }
}

function decodeJwtPayload(jwt: string): Record<string, unknown> | null {
  try {
    const base64 = jwt.split('.')[1]!.replaceAll('-', '+').replaceAll('_', '/')
    const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
    const claims: unknown = JSON.parse(new TextDecoder().decode(bytes))
    return isRecord(claims) ? claims : null
  } catch {
    return null
  }
}

/** For each field the values that may serve, the best first. */
function toProfile(
  candidates: Record<'email' | 'name' | 'givenName' | 'pictureUrl', unknown[]>,
): AccountProfile | null {
  const email = firstText(candidates.email)
  const name = firstText(candidates.name)
  const givenName = firstText(candidates.givenName)
  const pictureUrl = firstText(candidates.pictureUrl)
  if (!email && !name && !givenName && !pictureUrl) return null
  return { ...(email && { email }), name, givenName, pictureUrl }
}

function joinNames(...names: (string | null)[]): string {
  return names.filter((name) => name?.trim()).join(' ')
}

function firstText(values: unknown[]): string | null {
  for (const value of values) if (isText(value) && value.trim()) return value.trim()
  return null
}
