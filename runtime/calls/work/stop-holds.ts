import { workStopHoldMs } from '../../../common/calls/call-constants.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';

/** While a call's record says that work is stopped, its agents begin nothing: on the PC where they work, whoever holds the call. */
export class StopHolds {
  /** By call. */
  readonly #held = new Map<string, string[]>();
  readonly #unfollow: (() => void)[];

  constructor(private readonly services: Services) {
    const { bus } = services;
    const take = (line: Message) => this.#take(line);
    this.#unfollow = [bus.on('message.created', take), bus.on('message.updated', take)];
  }

  /** At start-up: calls that another PC holds may have work here stopped. */
  seed(): void {
    const since = this.services.clock.now() - hourMs;
    for (const line of this.services.chats.messageStore.openCallRows(since)) this.#take(line);
  }

  follow({ id, stop }: CallRecord): void {
    const { dispatcher, wakes, clock } = this.services;
    const key = `call-stop:${id}`;
    const agentIds = stop?.work.map(({ agentId }) => agentId) ?? [];
    const leftMs = stop && !stop.left ? stop.at + workStopHoldMs + minuteMs - clock.now() : 0;
    if (leftMs > 0) {
      this.#held.set(id, agentIds);
      for (const agentId of agentIds) dispatcher.hold(agentId, key, leftMs);
      return;
    }
    // What the call had given them to do does not begin any more.
    if (stop?.left) for (const agentId of agentIds) wakes.cancelKey(agentId, callWakeKey(id));
    for (const agentId of this.#held.get(id) ?? []) {
      this.#hasten(agentId, callWakeKey(id));
      dispatcher.release(agentId, key);
    }
    this.#held.delete(id);
  }

  stop(): void {
    for (const unfollow of this.#unfollow) unfollow();
  }

  /** What had failed and waits to be tried again goes on with the rest, in one turn: else it would be done twice. */
  #hasten(agentId: string, coalesceKey: string): void {
    const { wakes } = this.services;
    const given = wakes.list(agentId).find((wake) => wake.coalesceKey === coalesceKey && wake.claimedAt === undefined);
    if (given) wakes.wake({ ...given, note: undefined, dueAt: undefined });
  }

  #take(line: Message): void {
    const record = callRecordOf(line);
    if (record) this.follow(record);
  }
}
