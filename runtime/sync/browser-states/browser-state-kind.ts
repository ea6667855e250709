import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { Arrival, OutsideKind, ReportChange, Written } from '../kinds/sync-kind.ts';
import type { StateFacts } from './browser-state.ts';
import type { BrowserStates } from './browser-states.ts';
import { otherHomes } from './other-homes.ts';
import { readFacts } from './state-files.ts';

/** Brings the text of a state from the PC that told of it, or from another one that has it. */
export type FetchState = (agentId: string, facts: StateFacts, from: string) => Promise<Buffer>;

/** Tells the agent's other PCs which state its browser has. They fetch it themselves. */
export class BrowserStateKind implements OutsideKind {
  readonly name = 'browser';
  readonly isOutside = true;

  constructor(
    private readonly services: Pick<Services, 'org' | 'pcs' | 'bus'>,
    private readonly states: BrowserStates,
    private readonly fetch: FetchState,
  ) {}

  async keys(): Promise<string[]> {
    return this.services.org.list().flatMap(({ id }) => (this.states.files.has(id) ? id : []));
  }

  async read(key: string): Promise<JsonObject | undefined> {
    const facts = this.services.org.get(key) && this.states.current(key);
    return facts && { ...facts };
  }

  compared({ d }: JsonObject): JsonObject {
    return { d };
  }

  async has(key: string): Promise<boolean> {
    return (await this.read(key)) !== undefined;
  }

  async write(key: string, state: JsonObject, { from }: Arrival): Promise<Written> {
    const facts = readFacts(state);
    if (!facts) throw new Error('not a browser state');
    if (otherHomes(this.services, key).length === 0 || this.states.current(key)?.sha === facts.sha) return undefined;
    const text = await this.fetch(key, facts, from.id);
    return (await this.states.take(key, text.toString())) ? 'merged' : undefined;
  }

  async drop(): Promise<void> {}

  emit(): void {}

  listen(report: ReportChange): () => void {
    const { bus } = this.services;
    this.states.onChange = (agentId) => report(this.name, agentId);
    const prune = ({ id }: { id: string }) => this.states.prune([id]);
    const stop = bus.on('agent.upserted', prune);
    return () => {
      stop();
      this.states.onChange = () => {};
    };
  }

  async refresh(report: ReportChange): Promise<void> {
    const keys = await this.keys();
    this.states.prune(keys);
    for (const key of await this.keys()) report(this.name, key);
  }
}
