import type { Services } from '../../services.ts';
import { updateNote } from '../../turns/journal/run-service.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import type { CallAtWork } from './call-at-work.ts';
import { SeenLines } from './seen-lines.ts';

/** What an agent has not seen of a call. */
export interface Unseen {
  lines: readonly LineInCall[];
  /** Earlier ones that the call no longer holds. */
  gone: number;
}

/** How far each agent has seen each live call. */
export class UnseenLines {
  readonly #seen = new Map<string, Map<string, SeenLines>>();
  /** Each line as agents read it, without secrets. */
  readonly #masked = new WeakMap<LineInCall, LineInCall>();
  readonly #unfollow: (() => void)[];

  constructor(private readonly services: Pick<Services, 'bus' | 'secrets'>) {
    const { bus } = services;
    this.#unfollow = [
      bus.on('run.item', ({ runId, kind, name, data }) => {
        const isStep = kind === 'note' ? name === updateNote : kind !== 'error';
        if (isStep && !data.subconscious) for (const seen of this.#all()) seen.tookStep(runId);
      }),
      bus.on('run.upserted', ({ id, status }) => {
        if (status === 'running' || status === 'queued') return;
        for (const seen of this.#all()) seen.turnEnded(id, status === 'done');
      }),
    ];
  }

  by(agentId: string, { id }: CallAtWork): SeenLines {
    const ofCall = this.#seen.get(id) ?? new Map<string, SeenLines>();
    const seen = ofCall.get(agentId) ?? new SeenLines();
    this.#seen.set(id, ofCall.set(agentId, seen));
    return seen;
  }

  of(agentId: string, call: CallAtWork): Unseen {
    const { next } = this.by(agentId, call);
    const lines = this.linesOf(call, next);
    return { lines, gone: Math.max(0, (lines[0]?.seq ?? next) - next) };
  }

  linesOf({ lines }: CallAtWork, from = 0): LineInCall[] {
    return lines.filter(({ seq }) => seq >= from).map((line) => this.#mask(line));
  }

  forget({ id }: CallAtWork): void {
    this.#seen.delete(id);
  }

  stop(): void {
    for (const unfollow of this.#unfollow) unfollow();
  }

  #mask(line: LineInCall): LineInCall {
    const masked = this.#masked.get(line) ?? { ...line, text: this.services.secrets.redact(line.text) };
    this.#masked.set(line, masked);
    return masked;
  }

  #all(): SeenLines[] {
    return [...this.#seen.values()].flatMap((ofCall) => [...ofCall.values()]);
  }
}
