import type { Page, View, Window } from '../../platform/contract.ts'

/** The interface, in whichever window, or a page of the web. */
export type SenderKind = 'app' | 'page'

const SENDER_KINDS = {
  main: 'app',
  'browser-tab': 'page',
  'native-surface': 'app',
  'offscreen-host': 'app',
  overlay: 'app',
} as const satisfies Record<string, SenderKind>
export type SurfaceKind = keyof typeof SENDER_KINDS

/** A page that we host, and what it stands in. */
export interface SurfaceRecord {
  readonly kind: SurfaceKind
  readonly page: Page
  readonly window?: Window
}

/** Knows every page that we host. One that is missing here may ask nothing of us. */
export class WindowRegistry {
  readonly #surfaces = new Map<number, SurfaceRecord>()

  registerWindow(kind: SurfaceKind, window: Window): SurfaceRecord {
    return this.#register({ kind, page: window.page, window })
  }

  registerView(kind: SurfaceKind, { page }: View): SurfaceRecord {
    return this.#register({ kind, page })
  }

  /** In the order of their registration. */
  get all(): SurfaceRecord[] {
    return [...this.#surfaces.values()]
  }

  /** Absent before the boot has opened it, and once it is gone. */
  get main(): Window | undefined {
    return this.all.find(({ kind, window }) => kind === 'main' && window)?.window
  }

  kindOf(page: Page): SurfaceKind | undefined {
    return this.#surfaces.get(page.id)?.kind
  }

  senderKindOf(page: Page): SenderKind | undefined {
    const kind = this.kindOf(page)
    return kind && SENDER_KINDS[kind]
  }

  #register(surface: SurfaceRecord): SurfaceRecord {
    const { page } = surface
    this.#surfaces.set(page.id, surface)
    page.once('destroyed', () => this.#surfaces.delete(page.id))
    return surface
  }
}
