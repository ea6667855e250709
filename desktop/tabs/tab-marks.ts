import type { WebTabRecord } from '../../common/desktop/web-tab-record.ts';

/** What is known of tabs only while the app runs. */
export class TabMarks {
  /** An agent's preview, which its next page replaces: by tab, the agent. */
  readonly #previews = new Map<string, string>();
  readonly #behind = new Set<string>();

  opened(id: string, { behind, previewOf }: { behind: boolean; previewOf?: string }): void {
    if (behind) this.#behind.add(id);
    if (previewOf) this.#previews.set(id, previewOf);
  }

  record(id: string): Pick<WebTabRecord, 'transient' | 'background'> {
    return {
      ...(this.#previews.has(id) && { transient: true as const }),
      ...(this.#behind.has(id) && { background: true as const }),
    };
  }

  previewsOf(agentId: string): string[] {
    return [...this.#previews].flatMap(([id, agent]) => (agent === agentId ? id : []));
  }

  /** It is to stay, and is no preview any more. */
  keep(id: string): void {
    this.#previews.delete(id);
  }

  seen(id: string): void {
    this.#behind.delete(id);
  }

  forget(id: string): void {
    this.keep(id);
    this.seen(id);
  }
}
