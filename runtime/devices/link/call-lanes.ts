import { mebibyte } from '../../../common/sizes.ts';
import { type PeerRule, peerRule } from '../company/company-rights.ts';

/** Room for the pieces of a file that come at once. Once they are read, calls take many times their bytes. */
const maxRunningBytes = 6 * mebibyte;

/** One that another PC makes here, or this one there. */
export interface LanedCall {
  method: string;
  bytes: number;
  /** Over which it came, or will go. */
  channel: { hasRoom: boolean };
  begin(): void;
}

interface Lane {
  running: Set<LanedCall>;
  waiting: Set<LanedCall>;
}

/**
 * The calls between two PCs, in one direction. Each method has a lane, in which calls begin in their order. The first of a
 * lane always begins, so that no other method holds it up. More of them run while there is room.
 */
export class CallLanes {
  readonly waiting = { calls: 0, bytes: 0 };
  readonly #lanes = new Map<PeerRule, Lane>();

  /** `running`: how many bytes of calls run, also in other lanes that share the room. */
  constructor(private readonly running = { bytes: 0 }) {}

  add(call: LanedCall): void {
    const rule = peerRule(call.method);
    const lane = this.#lanes.get(rule) ?? { running: new Set(), waiting: new Set() };
    this.#lanes.set(rule, lane);
    lane.waiting.add(call);
    this.#countWaiting(call, 1);
    this.#advance(rule, lane);
  }

  /** They are over, or wait no longer. */
  end(calls: Iterable<LanedCall>): void {
    for (const call of calls) {
      const lane = this.#lanes.get(peerRule(call.method));
      if (lane?.waiting.delete(call)) this.#countWaiting(call, -1);
      else if (lane?.running.delete(call)) this.running.bytes -= call.bytes;
    }
    this.advance();
  }

  /** There may be room again. */
  advance(): void {
    if (this.waiting.calls > 0) for (const [rule, lane] of this.#lanes) this.#advance(rule, lane);
  }

  #advance({ atOnce }: PeerRule, { running, waiting }: Lane): void {
    for (const call of waiting) {
      const hasRoom = call.channel.hasRoom && this.running.bytes + call.bytes <= maxRunningBytes;
      if (running.size > 0 && (running.size >= atOnce || !hasRoom)) return;
      waiting.delete(call);
      running.add(call);
      this.#countWaiting(call, -1);
      this.running.bytes += call.bytes;
      call.begin();
    }
  }

  #countWaiting({ bytes }: LanedCall, by: 1 | -1): void {
    this.waiting.calls += by;
    this.waiting.bytes += by * bytes;
  }
}
