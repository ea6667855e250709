import { keepNewest } from '../../../common/keep-newest.ts';
import type { ComputerActor } from '../computer-actor.ts';

const mostWindows = 200;
const recentMs = 60_000;

/** What the windows are called, and which agent worked in one last. */
export class WindowMemory {
  readonly #titles = new Map<number, string>();
  readonly #used = new Map<number, { caller: ComputerActor; at: number }>();

  noteTitle(window: number | undefined, title: string | undefined): void {
    if (window && title) setNewest(this.#titles, window, title);
  }

  titleOf(window: number): string | undefined {
    return this.#titles.get(window);
  }

  /** Who else worked in the window a moment ago; empty when nobody did. */
  others(caller: ComputerActor | undefined, window: number | undefined): string {
    const last = window && caller ? this.#used.get(window) : undefined;
    const age = last ? performance.now() - last.at : Infinity;
    if (!last || last.caller.key === caller?.key || age >= recentMs) return '';
    const seconds = Math.round(age / 1000);
    return `${last.caller.name} (agent) worked in this window ${seconds < 2 ? 'just now' : `${seconds} s ago`}.`;
  }

  /** The same, and from now on it is this caller who worked there. */
  use(caller: ComputerActor | undefined, window: number | undefined): string {
    const others = this.others(caller, window);
    if (caller && window) setNewest(this.#used, window, { caller, at: performance.now() });
    return others;
  }
}

function setNewest<Key, Value>(map: Map<Key, Value>, key: Key, value: Value): void {
  map.delete(key);
  map.set(key, value);
  keepNewest(map, mostWindows);
}
