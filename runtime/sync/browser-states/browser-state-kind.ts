import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { bytesFrom } from '../../media/store/file-pieces.ts';
import type { Services } from '../../services.ts';
import { type PieceServer, registerPieceServer } from '../files/pieces/file-piece-servers.ts';
import { holdersOf } from '../files/pieces/own-holders.ts';
import { pullBytes } from '../files/pieces/pull-file.ts';
import type { Arrival, HowWritten, OutsideKind, ReportChange } from '../kinds/sync-kind.ts';
import { otherHomes } from '../moves/home-pcs.ts';
import { BrowserStates } from './browser-states.ts';
import { maxStateSize, readFacts } from './state-files.ts';

const heldMs = 30 * secondMs;

type Needs = Pick<Services, 'agents' | 'pcs' | 'paths' | 'host' | 'log' | 'bus' | 'browsers' | 'devices' | 'sync'>;

/** Tells the agent's other PCs which state its browser has. They fetch it themselves. */
export class BrowserStateKind implements OutsideKind {
  readonly name = 'browser';
  readonly isOutside = true;
  readonly #states: BrowserStates;

  constructor(private readonly services: Needs) {
    this.#states = new BrowserStates(services);
  }

  async keys(): Promise<string[]> {
    return this.services.agents.list().flatMap(({ id }) => (this.#states.files.has(id) ? id : []));
  }

  async read(key: string): Promise<JsonObject | undefined> {
    const facts = this.services.agents.get(key) && this.#states.current(key);
    return facts && { ...facts };
  }

  compared({ d }: JsonObject): JsonObject {
    return { d };
  }

  async has(key: string): Promise<boolean> {
    return (await this.read(key)) !== undefined;
  }

  async write(key: string, state: JsonObject, { from }: Arrival): Promise<HowWritten> {
    const facts = readFacts(state);
    if (!facts) throw new Error('not a browser state');
    if (otherHomes(this.services, key).length === 0 || this.#states.current(key)?.sha === facts.sha) return undefined;
    const request = { op: 'browser', agentId: key, sha: facts.sha };
    const holders = holdersOf(this.services, request, { most: maxStateSize, first: from.id });
    const text = await pullBytes(facts, holders);
    return (await this.#states.take(key, text.toString())) ? 'merged' : undefined;
  }

  async drop(): Promise<void> {}

  emit(): void {}

  listen(report: ReportChange): () => void {
    const { bus, browsers } = this.services;
    browsers.keepProfiles(this.#states);
    this.#states.onChange = (agentId) => report(this.name, agentId);
    const prune = ({ id }: { id: string }) => this.#states.prune([id]);
    const stops = [
      bus.on('agent.upserted', prune),
      registerPieceServer(this.services, 'browser', stateServer(this.services, this.#states)),
    ];
    return () => {
      for (const stop of stops) stop();
      this.#states.onChange = () => {};
    };
  }

  async refresh(report: ReportChange): Promise<void> {
    const keys = await this.keys();
    this.#states.prune(keys);
    for (const key of await this.keys()) report(this.name, key);
  }
}

/** Gives an agent's browser state to the PCs that it works on, and to no other. */
function stateServer(services: Pick<Services, 'agents' | 'pcs'>, states: BrowserStates): PieceServer {
  // One pull asks for many pieces of a state, which is opened once for all of them.
  let held: { name: string; bytes: Buffer } | undefined;
  let timer: NodeJS.Timeout | undefined;

  return {
    async piece({ agentId, sha, offset }, caller) {
      if (typeof agentId !== 'string' || !otherHomes(services, agentId).includes(caller)) {
        const text = 'A browser state travels only between the devices its agent is at home on.';
        throw new OstrelError('forbidden', text);
      }
      if (typeof sha !== 'string' || typeof offset !== 'number') throwBadRequest('Unknown browser state piece.');
      const name = `${agentId}/${sha}`;
      if (held?.name !== name) {
        const text = await states.textOf(agentId, asText(sha));
        if (text === undefined) throw new OstrelError('not_found', 'That state is not here.');
        held = { name, bytes: Buffer.from(text) };
        clearTimeout(timer);
        timer = setTimeout(() => (held = undefined), heldMs).unref();
      }
      return bytesFrom(held.bytes, offset);
    },
    now: (agentId) => states.keepNow(agentId),
  };
}
