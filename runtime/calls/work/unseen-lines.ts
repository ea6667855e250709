import { stageOfRun } from '../../../common/records/run.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { updateNote } from '../../turns/journal/run-service.ts';
import { wasThere } from '../hub/attendance.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import type { CallAtWork } from './call-at-work.ts';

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
      bus.on('run.upserted', (run) => {
        if (stageOfRun(run) === 'goes on') return;
        for (const seen of this.#all()) seen.turnEnded(run.id, run.status === 'done');
      }),
    ];
  }

  by(agentId: string, { id }: CallAtWork): SeenLines {
    const ofCall = this.#seen.get(id) ?? new Map<string, SeenLines>();
    const seen = ofCall.get(agentId) ?? new SeenLines();
    this.#seen.set(id, ofCall.set(agentId, seen));
    return seen;
  }

  /** Whatever was said while the agent was not there is none of it. */
  of(agentId: string, call: CallAtWork): Unseen {
    const { next } = this.by(agentId, call);
    const { attendance, byPc = [] } = call.record;
    const readElsewhere = byPc.flatMap(({ read = [] }) => read.flatMap(({ id, at }) => (id === agentId ? at : [])));
    const isUnseen = ({ seq, at }: LineInCall) =>
      seq >= next && at > Math.max(-1, ...readElsewhere) && wasThere(attendance, agentId, at);
    const lines = call.lines.filter(isUnseen).map((line) => this.#mask(line));
    return { lines, gone: Math.max(0, (call.lines[0]?.seq ?? next) - next) };
  }

  linesOf({ lines }: CallAtWork): LineInCall[] {
    return lines.map((line) => this.#mask(line));
  }

  /** For the PC that holds the call next: when the newest line was said that each agent has seen. */
  readBy({ lines, state }: CallAtWork): { id: string; at: number }[] {
    const seen = this.#seen.get(state.callId);
    return state.agents.flatMap(({ agentId: id }) => {
      const last = lines.findLast(({ seq }) => seq < (seen?.get(id)?.next ?? 0));
      return last ? { id, at: last.at } : [];
    });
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

const sameTurnMs = 30 * secondMs;

interface ShownPrompt {
  from: number;
  at: number;
  /** The turn that got it. */
  runId?: string;
  /** The turn took a step after it. */
  wasRead?: boolean;
  /** More went into that turn since. */
  relayed?: boolean;
}

/** How far one agent has seen a call. */
class SeenLines {
  /** The first line that it has not seen. */
  next = 0;
  #prompt?: ShownPrompt;

  /**
   * The agent's prompt is written. Written again for the same turn, it shows the same lines; what a turn got and never
   * worked with counts as unseen.
   */
  beginPrompt(runId: string | undefined, at: number): void {
    const last = this.#prompt;
    const isSame = last && last.runId === runId && (runId !== undefined || at - last.at < sameTurnMs);
    if (last && (isSame ? !last.relayed : last.runId && !last.wasRead)) this.next = last.from;
    if (!isSame) this.#prompt = { from: this.next, at, runId };
  }

  /** It got the lines before this one otherwise than in a prompt. */
  relayed(next: number): void {
    this.next = Math.max(this.next, next);
    if (this.#prompt) this.#prompt.relayed = true;
  }

  /** Lines that were handed in never arrived. */
  handBack(from: number): void {
    this.next = Math.min(this.next, from);
  }

  tookStep(runId: string): void {
    if (this.#prompt?.runId === runId) this.#prompt.wasRead = true;
  }

  turnEnded(runId: string, isDone: boolean): void {
    if (this.#prompt?.runId !== runId) return;
    if (!this.#prompt.wasRead && !isDone) this.handBack(this.#prompt.from);
    this.#prompt = undefined;
  }
}
