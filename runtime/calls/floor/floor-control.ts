import type { FloorWish } from '../../../common/records/call.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { emptyFloor, type FloorEvent, floorDeadline, floorStep } from './floor-step.ts';

interface FloorNeeds {
  clock: Clock;
  timers: Timers;
  /** The setting `calls.floor.mode`. */
  isOn(): boolean;
  /** All agent work is stopped. */
  isHeld(): boolean;
  /** It is this agent's turn. */
  grant(call: LiveCall, wish: FloorWish): void;
}

/** Who may speak next in a call with several agents, for all to see. */
export class FloorControl {
  readonly #timers = new WeakMap<LiveCall, unknown>();

  constructor(private readonly needs: FloorNeeds) {}

  /** Begins or ends with the call's second agent. */
  sync(call: LiveCall): void {
    const { agents, lead, floor } = call.state;
    const isOn = this.needs.isOn() && agents.some(({ agentId, role }) => agentId !== lead && role !== 'out');
    if (isOn === Boolean(floor)) return;
    if (!isOn) this.end(call);
    call.change({ floor: isOn ? emptyFloor : undefined });
  }

  /** While the work is stopped, there or everywhere, nobody gets in line: who is next goes to work. */
  step(call: LiveCall, happened: FloorEvent): void {
    const before = call.state.floor;
    if (!before) return;
    const event: FloorEvent = call.state.stop || this.needs.isHeld() ? { type: 'stopped' } : happened;
    const { speaking } = call.mouths;
    const taken = call.person.hasWord || speaking !== undefined;
    const floor = floorStep(before, event, { now: this.needs.clock.now(), taken, speaking });
    if (JSON.stringify(floor) !== JSON.stringify(before)) call.change({ floor });
    this.#lookAgain(call);
    if (floor.next && floor.next !== before.next) this.needs.grant(call, floor.next);
  }

  end(call: LiveCall): void {
    this.needs.timers.clear(this.#timers.get(call));
  }

  #lookAgain(call: LiveCall): void {
    this.end(call);
    const at = call.state.floor && floorDeadline(call.state.floor);
    if (at === undefined) return;
    const waitMs = Math.max(1, at - this.needs.clock.now());
    this.#timers.set(
      call,
      this.needs.timers.set(() => this.step(call, { type: 'look' }), waitMs),
    );
  }
}
