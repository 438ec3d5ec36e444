/**
 * The patterns that the methods of the window bridge follow. What a page may pass and what it gets back comes from
 * `messages.ts`, so a call is checked against the answer of the main process.
 */
import type { ChannelName } from './ipc.ts'
import type { MessageOn, PushOn, RequestOn } from './messages.ts'
import type { PageLink } from './page-link.ts'
import { settle } from './result.ts'

type Arguments<Channel extends ChannelName> = Parameters<RequestOn<Channel>>
type Reply<Channel extends ChannelName> = Awaited<ReturnType<RequestOn<Channel>>>
/** A stray argument, such as a click event, never crosses, so every method says how many it forwards. */
type Count<Args extends unknown[]> = Required<Args>['length']

/** What a fallback reports; pages know it by this text. */
export const BRIDGE_MISSING = 'preload-bridge-missing'
export const unreachable = () => ({ ok: false as const, error: BRIDGE_MISSING })

export type BridgeTransport = ReturnType<typeof createBridgeTransport>

export function createBridgeTransport(link: PageLink) {
  /** Fails with the error of the main process. */
  function request<Channel extends ChannelName>(channel: Channel, argumentCount: Count<Arguments<Channel>>) {
    return async (...args: Arguments<Channel>): Promise<Reply<Channel>> =>
      (await link.request(channel, args.slice(0, argumentCount))) as Reply<Channel>
  }

  /** For a request that takes one record, which `pack` makes of the page's arguments; absent ones leave no field. */
  function packingRequest<Channel extends ChannelName, Args extends unknown[]>(
    channel: Channel,
    pack: (...args: Args) => Arguments<Channel>[0],
  ) {
    return async (...args: Args) => {
      const given = Object.entries(pack(...args) as object).filter(([, value]) => value !== undefined)
      return (await link.request(channel, [Object.fromEntries(given)])) as Reply<Channel>
    }
  }

  /** Answers null when the request cannot even be sent; a failure of the main process still fails it. */
  function requestOrNull<Channel extends ChannelName>(
    method: string,
    channel: Channel,
    argumentCount: Count<Arguments<Channel>>,
  ) {
    return async (...args: Arguments<Channel>) => {
      const reply = attempt(`${method} failed:`, () => link.request(channel, args.slice(0, argumentCount)))
      return (await (reply ?? null)) as Reply<Channel> | null
    }
  }

  /** Never fails: a failure, or a reply that `isReply` refuses, becomes the fallback and a line in the page's console. */
  function requestWithFallback<Channel extends ChannelName>(
    channel: Channel,
    argumentCount: Count<Arguments<Channel>>,
    fallback: (error: string, ...args: Arguments<Channel>) => Reply<Channel>,
    isReply: (reply: unknown) => boolean = () => true,
  ) {
    const ask = request(channel, argumentCount)
    return async (...args: Arguments<Channel>): Promise<Reply<Channel>> => {
      const outcome = await settle(ask(...args))
      if (outcome.ok && isReply(outcome.value)) return outcome.value
      const error = outcome.ok ? 'the reply has an unknown shape' : outcome.error
      console.warn(`[tarvio] ${channel}: ${error}`)
      return fallback(error, ...args)
    }
  }

  function message<Channel extends ChannelName>(channel: Channel, argumentCount: Count<MessageOn<Channel>>) {
    return (...args: MessageOn<Channel>): void => link.message(channel, args.slice(0, argumentCount))
  }

  /** Returns the function that ends this subscription and no other, even one of the same callback. */
  function subscription<Channel extends ChannelName>(channel: Channel) {
    return (callback: (...args: PushOn<Channel>) => void): (() => void) =>
      link.on(channel, (...args) => callback(...(args as PushOn<Channel>)))
  }

  /** Never throws, whatever the callback does; pushes that `isPush` refuses do not reach it. */
  function guardedSubscription<Channel extends ChannelName>(
    channel: Channel,
    isPush: (pushed: unknown) => boolean = () => true,
  ) {
    const subscribe = subscription(channel)
    return (callback: (...args: PushOn<Channel>) => void): (() => void) => {
      const complaint = `[tarvio] ${channel}:`
      const unsubscribe = attempt(complaint, () =>
        subscribe((...args) => {
          if (isPush(args[0])) attempt(complaint, () => callback(...args))
        }),
      )
      return () => attempt(complaint, () => unsubscribe?.())
    }
  }

  return {
    request,
    packingRequest,
    requestOrNull,
    requestWithFallback,
    message,
    subscription,
    guardedSubscription,
  }
}

/** For a request whose outcome no page asks for; a failure leaves a line in the page's console. */
export function withoutWaiting(call: Promise<unknown>): void {
  call.catch((error) => console.warn('[tarvio]', error))
}

/** Runs what must not throw into the page; a failure leaves a line in the page's console. */
export function attempt<Value>(complaint: string, run: () => Value): Value | undefined {
  try {
    return run()
  } catch (error) {
    console.warn(complaint, error)
    return undefined
  }
}
