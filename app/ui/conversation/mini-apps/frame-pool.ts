import { signal } from '@preact/signals';
import { uiLimits } from '../../../../common/blocks/limits.ts';

/** The frames that may run, the one used longest ago first. A pinned one is never pushed out. */
class FramePool {
  readonly #live = signal<{ id: string; pinned: boolean }[]>([]);

  isLive(id: string): boolean {
    return this.#live.value.some((frame) => frame.id === id);
  }

  acquire(id: string, pinned = false): void {
    const others = this.#live.peek().filter((frame) => frame.id !== id);
    const dropped = others.length >= uiLimits.liveAppFrames ? others.find((frame) => !frame.pinned) : undefined;
    const kept = others.filter((frame) => frame !== dropped);
    if (kept.length < uiLimits.liveAppFrames) this.#live.value = [...kept, { id, pinned }];
  }

  release(id: string): void {
    this.#live.value = this.#live.peek().filter((frame) => frame.id !== id);
  }
}

export const appFramePool = new FramePool();
