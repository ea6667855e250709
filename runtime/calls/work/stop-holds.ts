import { workStopHoldMs } from '../../../common/calls/call-constants.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { dropOrders, waitingOrders } from '../../org/delivery/call-orders.ts';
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
    const { dispatcher, wakes, clock, agents } = this.services;
    const key = `call-stop:${id}`;
    // What the call gave somebody here may be known to no other PC.
    const given = stop ? agents.list().filter((agent) => waitingOrders(this.services, agent.id, id).length > 0) : [];
    const agentIds = [
      ...new Set([...(stop?.work ?? []).map(({ agentId }) => agentId), ...given.map((agent) => agent.id)]),
    ];
    const leftMs = stop && !stop.left ? stop.at + workStopHoldMs + minuteMs - clock.now() : 0;
    if (leftMs > 0) {
      this.#held.set(id, agentIds);
      for (const agentId of agentIds) dispatcher.hold(agentId, key, leftMs);
      return;
    }
    if (stop?.left) for (const agentId of agentIds) dropOrders(this.services, agentId, id);
    for (const agentId of this.#held.get(id) ?? []) {
      // What had failed and waits to be tried again goes on with the rest, in one turn: else it would be done twice.
      for (const wake of waitingOrders(this.services, agentId, id))
        wakes.wake({ ...wake, note: undefined, dueAt: undefined });
      dispatcher.release(agentId, key);
    }
    this.#held.delete(id);
  }

  stop(): void {
    for (const unfollow of this.#unfollow) unfollow();
  }

  #take(line: Message): void {
    const record = callRecordOf(line);
    if (record) this.follow(record);
  }
}
