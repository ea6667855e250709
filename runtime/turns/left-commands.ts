import { errorText } from '../../common/errors.ts';
import type { Run } from '../../common/records/run.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import type { LeftCommands as Left } from '../engines/contract/engine-request.ts';
import type { Services } from '../services.ts';
import { agentActivityOf } from './agent-activity.ts';
import { wordsOfTurn } from './input/words-of.ts';

const namespace = 'left-commands';

/**
 * The commands that finished turns have left running in their engines' programs, by the runs of these turns. The person sees
 * them where the turn worked, and may stop them there. The end of any other sets the agent to work again.
 */
export class LeftCommands {
  readonly #left = new Map<string, Left>();

  constructor(private readonly services: Services) {}

  keep(runId: string, left: Left): void {
    const { kv, clock } = this.services;
    this.#left.set(runId, left);
    // They end with the app, which may have no time to say so.
    kv.set(namespace, runId, left.names, clock.now());
    left.follow((news) => this.#ended(runId, news));
  }

  has(runId: string): boolean {
    return this.#left.has(runId);
  }

  /** Where the turn was shown, once it is over. */
  show(runId: string): void {
    const { runs, bus } = this.services;
    const left = this.#left.get(runId);
    // A turn may end with the app, when nothing can be read any more.
    const run = left && runs.get(runId);
    if (!run) return;
    const { agentId, conversationId, taskId, startedAt = 0 } = run;
    const note = `Runs in the background: ${left.names.join(', ')}`;
    agentActivityOf(bus).set({ agentId, runId, conversationId, taskId, startedAt, note, background: true });
  }

  /** All of them again: the ids of their chats have changed. */
  showAnew(): void {
    for (const runId of this.#left.keys()) {
      agentActivityOf(this.services.bus).drop(runId);
      this.show(runId);
    }
  }

  async stop(runId: string): Promise<boolean> {
    const left = this.#left.get(runId);
    if (!left) return false;
    this.#forget(runId);
    await guardedAsync(this.services.log, 'background commands not stopped', () => left.stop(), { runId });
    return true;
  }

  async stopOf(agentId: string): Promise<void> {
    const { runs } = this.services;
    const runIds = [...this.#left.keys()].filter((runId) => runs.get(runId)?.agentId === agentId);
    await Promise.all(runIds.map((runId) => this.stop(runId)));
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#left.keys()].map((runId) => this.stop(runId)));
  }

  /** At the start: what ran when the app ended. */
  tellLost(): void {
    const { db, kv, runs } = this.services;
    for (const { key, value } of kv.list<string[]>(namespace)) {
      if (this.#left.has(key)) continue;
      const names = (value ?? []).map((name) => `"${name}"`).join(', ');
      const run = runs.get(key);
      // Together, or a crash would leave the agent waiting for an end that has been.
      db.tx(() => {
        kv.delete(namespace, key);
        if (run) this.#wake(run, `The app stopped, and with it what I had left running in the background: ${names}.`);
      });
    }
  }

  #ended(runId: string, news: string): void {
    const { services } = this;
    const left = this.#left.get(runId);
    const run = services.db.isOpen ? services.runs.get(runId) : undefined;
    if (!left || !run) return;
    try {
      services.db.tx(() => {
        this.#wake(run, `What I had left running in the background: ${news}`);
        if (left.names.length === 0) services.kv.delete(namespace, runId);
        else services.kv.set(namespace, runId, left.names, services.clock.now());
      });
      if (left.names.length === 0) this.#forget(runId);
      else this.show(runId);
    } catch (error) {
      services.log.error('end of a background command not told', { runId, error: errorText(error) });
    }
  }

  #wake({ id, agentId, conversationId, taskId }: Run, note: string): void {
    const { services } = this;
    const about = { agentId, conversationId, taskId, wokenBy: wordsOfTurn(services, id) };
    services.wakes.wake({ ...about, reason: 'child', note, coalesceKey: `${namespace}:${id}` });
  }

  #forget(runId: string): void {
    this.#left.delete(runId);
    this.services.kv.delete(namespace, runId);
    agentActivityOf(this.services.bus).drop(runId);
  }
}
