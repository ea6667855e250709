import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { isSplitThread } from '../../../common/threads.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { allThreads } from '../../turns/ledger/thread-store.ts';
import { answerRunItems, fetchRunItems, missingRunItems, type ThreadItems } from './fetch-run-items.ts';
import { Forgets } from './forgets.ts';

const restoreMs = 10 * secondMs;
/** Of the places in a thread, each PC has every so-many-th stretch to itself while it cannot see the others. */
const stretch = 1000;
const stretches = 16;

/** What belongs to agents' records beyond their rows: the originals that are on other PCs, and what is to be forgotten there. */
export class LedgerSync {
  readonly forgets: Forgets;
  /** By agent and thread: the fetching that goes on. */
  readonly #fetching = new Map<string, Promise<unknown>>();

  constructor(private readonly services: Services) {
    this.forgets = new Forgets(services);
  }

  start(): () => void {
    const { devices, bus } = this.services;
    devices.register('sync.ledger', (params, caller) => this.#answer(params, caller));
    return bus.on('device.upserted', ({ id, status }) => {
      if (status === 'revoked') this.forgets.drop(id);
      else if (status === 'online') void this.forgets.catchUp(id);
    });
  }

  /** The agent goes on here while the PC that it comes from is away, which may write rows of its own meanwhile. */
  leaveRoom(agentId: string): void {
    const own = (this.services.pcs.self()?.n ?? 0) % stretches;
    for (const store of allThreads(this.services)) {
      if (store.agentId !== agentId || isSplitThread(store.thread)) continue;
      let next = Math.floor(store.nextPlace() / stretch) + 1;
      while (next % stretches !== own) next++;
      store.leaveRoom(next * stretch);
    }
  }

  /** What the agent's context shows and has not come with it. */
  fetchFor(agentId: string): Promise<unknown> {
    return this.#fetch(agentId);
  }

  /** Brings the originals of items here, for as long as a caller can wait. */
  async restore(agentId: string, items: ThreadItems): Promise<void> {
    await waitAtMost(restoreMs, this.#fetch(agentId, items));
  }

  /** Where the original of an item is, when that is not here. */
  whereabouts(agentId: string, thread: string, itemId: string): string | undefined {
    const { pcs, devices } = this.services;
    const [missing] = missingRunItems(this.services, agentId, { thread, itemIds: [itemId] });
    if (!missing) return undefined;
    const name = pcs.store.get(missing.sender)?.name || missing.sender;
    if (!devices.isOnline(missing.sender)) return `The original is on ${name}, which is not reachable right now.`;
    void this.#fetch(agentId, { thread, itemIds: [itemId] });
    return `The original is on ${name}; it is on its way here – I ask for ${itemId} again in a moment.`;
  }

  #fetch(agentId: string, among?: ThreadItems): Promise<unknown> {
    const key = JSON.stringify([agentId, among]);
    const fetch = async () => {
      const wanted = missingRunItems(this.services, agentId, among);
      if (wanted.length > 0) await fetchRunItems(this.services, agentId, wanted);
    };
    const going =
      this.#fetching.get(key) ??
      guardedAsync(this.services.log, 'record originals not fetched', fetch, { agentId }).finally(() =>
        this.#fetching.delete(key),
      );
    this.#fetching.set(key, going);
    return going;
  }

  async #answer(given: unknown, caller: string): Promise<unknown> {
    const { pcs, numbers } = this.services;
    if (!pcs.isOwn(caller)) throw new OstrelError('forbidden', 'This PC takes no record request from that PC.');
    const params = asObject(given);
    if (params.op === 'fetch') {
      await numbers.journalFollowed();
      return answerRunItems(this.services, params);
    }
    if (params.op === 'forget') return this.forgets.answer(params);
    throw new OstrelError('bad_request', 'Unknown record sync request.');
  }
}
