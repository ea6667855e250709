import { brief } from '../../../common/text/cut-text.ts';
import type { ComputerActor } from '../computer-actor.ts';
import { notFree } from './not-free.ts';

const graceMs = 8000;

interface Holder {
  caller: ComputerActor;
  /** Its inputs that run now. */
  busy: number;
  /** When its turn ends once none runs. */
  until: number;
  window?: number;
}

/** One agent at a time has the mouse and the keyboard, and keeps them for a moment after its last input. */
export class InputLease {
  #holder?: Holder;

  constructor(private readonly titleOf: (window: number) => string | undefined) {}

  /** Fails while it is another agent's turn. */
  check(caller: ComputerActor | undefined): void {
    const holder = this.#live();
    if (!holder || !caller || holder.caller.key === caller.key) return;
    const { name } = holder.caller;
    const title = holder.window === undefined ? undefined : this.titleOf(holder.window);
    const where = title ? ` (in "${brief(title, 60)}")` : '';
    const left = holder.busy > 0 ? graceMs : holder.until - performance.now();
    throw notFree(`${name} is using the mouse and keyboard`, {
      code: 'conflict',
      message: `${name} (agent) is using the mouse and keyboard on this PC right now${where} – use computer.act pattern actions (invoke, set_value, toggle, select, expand), which run in the background without the mouse, or retry in a few seconds.`,
      retryAfterMs: Math.round(Math.max(1000, left)),
      details: { lease: { holder: name } },
    });
  }

  /** Takes the turn, or goes on with it, for one input; the function given back ends that input. */
  begin(caller: ComputerActor | undefined, window?: number): () => void {
    if (!caller) return () => {};
    this.check(caller);
    const holder: Holder = this.#live() ?? { caller, busy: 0, until: 0 };
    this.#holder = holder;
    holder.busy++;
    holder.window = window ?? holder.window;
    let ended = false;
    return () => {
      if (ended) return;
      ended = true;
      holder.busy--;
      holder.until = performance.now() + graceMs;
    };
  }

  /** Where the input of the agent whose turn it is arrived. */
  noteWindow(caller: ComputerActor | undefined, window: number | undefined): void {
    if (window !== undefined && caller && this.#holder?.caller.key === caller.key) this.#holder.window = window;
  }

  #live(): Holder | undefined {
    const holder = this.#holder;
    return holder && (holder.busy > 0 || performance.now() < holder.until) ? holder : undefined;
  }
}
