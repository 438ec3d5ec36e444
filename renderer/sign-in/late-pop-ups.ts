import type { ui } from '@clerk/ui'

type PopUps = NonNullable<(typeof ui)['ClerkUI']>

/**
 * Stands for the part of the hosted sign-in kit that draws its own pop-ups, such as the user's profile. That part is large
 * and rarely needed, so it is loaded when the kit first has something to show.
 */
export class LatePopUps implements InstanceType<PopUps> {
  static readonly version = ''
  readonly version = LatePopUps.version
  readonly #kit: ConstructorParameters<PopUps>
  #popUps: Promise<InstanceType<PopUps>> | undefined

  constructor(...kit: ConstructorParameters<PopUps>) {
    this.#kit = kit
  }

  async ensureMounted(hint?: { preloadHint?: string }) {
    this.#popUps ??= import('./themed-pop-ups.ts').then(({ createThemedPopUps }) => createThemedPopUps(...this.#kit))
    return (await this.#popUps).ensureMounted(hint)
  }
}
