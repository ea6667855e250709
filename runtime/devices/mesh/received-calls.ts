import { CallLanes } from '../link/call-lanes.ts';

/** What each PC has this one do. A colleague's PCs share their room, or each further one would bring as much again. */
export class ReceivedCalls {
  readonly #ofPcs = new Map<string, CallLanes>();
  readonly #rooms = new Map<string, { bytes: number }>();

  /** `person`: the colleague whose PC it is. */
  of(pc: string, person = pc): CallLanes {
    const room = this.#rooms.get(person) ?? { bytes: 0 };
    const lanes = this.#ofPcs.get(pc) ?? new CallLanes(room);
    this.#rooms.set(person, room);
    this.#ofPcs.set(pc, lanes);
    return lanes;
  }
}
