import type { RunItem } from '../../../common/records/run.ts';
import { brief, countOf, cutText } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { activityStep } from '../../turns/journal/activity-step.ts';
import type { CallHub } from '../hub/call-hub.ts';
import { turnsAtWork, type WorkLines, workLinesFor } from '../words/work-lines.ts';

const stepChars = 160;
const lineChars = 600;
/** How often a voice hears of an agent's work. */
const tellEveryMs = 10 * secondMs;
const stepsKept = 20;

interface Work {
  runId?: string;
  startedAt: number;
  steps: number;
  errors: number;
  /** On another PC: what it does, as far as that PC tells. */
  elsewhere?: string;
  /** The tool calls that run now, by call id. */
  running: Map<string, string>;
  /** The oldest first. */
  done: string[];
  toldAt: number;
  toldAs?: string;
  timer?: unknown;
}

/** What the agents of the calls are working on: a line each, for the pages and for the voices. */
export class WorkDigest implements WorkLines {
  readonly #work = new Map<string, Work>();
  readonly #stops: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly hub: CallHub,
    private readonly timers: Timers,
  ) {
    const { bus } = services;
    // Whoever is at work already may take no new step for a while.
    hub.listen({ opened: () => this.#follow() });
    this.#stops = [bus.on('agent.activity', () => this.#follow()), bus.on('run.item', (item) => this.#step(item))];
  }

  /** Nothing while it does not work. */
  line(agentId: string, name: string): string | undefined {
    const work = this.#work.get(agentId);
    if (!work?.runId) return undefined;
    const now = doneNow(work);
    const last = work.done.at(-1);
    const parts = [
      `${name}: working ${duration(this.services.clock.now() - work.startedAt)}`,
      ...(work.elsewhere === undefined ? [`step ${work.steps}`] : []),
      ...(now ? [`now: ${now}`] : []),
      ...(last ? [`last: ${last}`] : []),
      ...(work.errors > 0 ? [countOf(work.errors, 'tool error')] : []),
    ];
    return cutText(parts.join(' · '), lineChars);
  }

  /** The last steps of the work of now. */
  recent(agentId: string, count = 10): string[] {
    return this.#work.get(agentId)?.done.slice(-count) ?? [];
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    for (const { timer } of this.#work.values()) this.timers.clear(timer);
    this.#work.clear();
  }

  #follow(): void {
    const inCalls = this.hub.all().flatMap(({ state }) => state.agents.map(({ agentId }) => agentId));
    const agentIds = new Set([...this.#work.keys(), ...inCalls]);
    const active = agentIds.size > 0 ? turnsAtWork(this.services) : [];
    for (const agentId of agentIds) {
      const turn = active.find((one) => one.agentId === agentId);
      const known = this.#work.get(agentId);
      const elsewhere = turn?.deviceId === undefined ? undefined : brief(turn.step || turn.note || '', stepChars);
      if (turn?.runId === known?.runId && elsewhere === known?.elsewhere) continue;
      const { toldAt = Number.NEGATIVE_INFINITY, toldAs, timer } = known ?? {};
      const begun = { runId: turn?.runId, startedAt: turn?.startedAt ?? 0, steps: 0, errors: 0, elsewhere };
      const work: Work = { ...begun, running: new Map(), done: [], toldAt, toldAs, timer };
      if (turn && elsewhere === undefined)
        for (const item of this.services.runs.items(turn.runId, { brief: true })) countStep(work, item);
      this.#work.set(agentId, work);
      this.#show(agentId);
    }
  }

  #step(item: RunItem): void {
    const [agentId, work] = [...this.#work].find(([, { runId }]) => runId === item.runId) ?? [];
    if (agentId && work && countStep(work, item)) this.#show(agentId);
  }

  #show(agentId: string): void {
    const isWorking = this.#work.get(agentId)?.runId !== undefined;
    for (const call of this.hub.all()) {
      if (!call.agent(agentId)) continue;
      const agents = call.state.agents.map((agent) => {
        if (agent.agentId !== agentId) return agent;
        const { doing, working, ...rest } = agent;
        const line = this.line(agentId, agent.name);
        return { ...rest, ...(line && { doing: line }), ...(isWorking && { working: true }) };
      });
      call.change({ agents });
    }
    this.#tellSoon(agentId);
  }

  #tellSoon(agentId: string): void {
    const work = this.#work.get(agentId);
    if (!work || work.timer) return;
    const waitMs = work.toldAt + tellEveryMs - this.services.clock.now();
    if (waitMs <= 0) this.#tell(agentId, work);
    else
      work.timer = this.timers.set(() => {
        const now = this.#work.get(agentId);
        if (!now) return;
        now.timer = undefined;
        this.#tell(agentId, now);
      }, waitMs);
  }

  #tell(agentId: string, work: Work): void {
    const news = [work.runId ? 'working' : 'idle', doneNow(work), work.errors].join('|');
    if (news === work.toldAs) return;
    const isFirst = work.toldAs === undefined && !work.runId;
    work.toldAs = news;
    work.toldAt = this.services.clock.now();
    if (isFirst) return;
    for (const call of this.hub.all()) {
      const agent = call.agent(agentId);
      if (agent?.role !== 'in') continue;
      const lines = workLinesFor(this.services, call.state.conversationId, this);
      const status = lines.line(agentId, agent.name) ?? `${agent.name}: not working right now.`;
      const voice = call.voices.get(agentId) ?? call.voices.get('');
      // The free voice is told with each question.
      if (voice?.transport !== 'device-speech') voice?.inform(`Status of ${status}`, `status:${agentId}`);
    }
  }
}

function doneNow({ elsewhere, running }: Work): string | undefined {
  return elsewhere ?? [...running.values()].at(-1);
}

/** Whether the item says anything new of the work. */
function countStep(work: Work, item: RunItem): boolean {
  const callId = String(item.data.callId ?? item.name);
  if (item.kind === 'tool_call') {
    work.steps++;
    work.running.set(callId, brief(activityStep(item), stepChars));
  } else if (item.kind === 'tool_result') {
    const step = work.running.get(callId) ?? activityStep(item);
    work.running.delete(callId);
    work.done = [...work.done, step].slice(-stepsKept);
    if (item.data.ok === false) work.errors++;
  } else if (item.kind === 'error') work.errors++;
  else return false;
  return true;
}

function duration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / secondMs));
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${String(seconds % 60).padStart(2, '0')}s`;
}
