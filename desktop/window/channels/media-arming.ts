export type MediaKind = 'audio' | 'video';

export const armedKinds: readonly MediaKind[] = ['audio', 'video'];

/** What the page may record: only what it announced since it was loaded. Taking that back would cut off a recording. */
export class MediaArming {
  #armed = new Set<MediaKind>();

  constructor(private readonly allow: (kinds: readonly MediaKind[]) => Promise<void>) {}

  async arm(kinds: readonly MediaKind[]): Promise<void> {
    for (const kind of kinds) this.#armed.add(kind);
    await this.allow([...this.#armed]);
  }

  disarm(): void {
    if (this.#armed.size === 0) return;
    this.#armed.clear();
    void this.allow([]).catch(() => {});
  }
}
