import { onTestFinished, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { FakeHost } from '../../../../fakes/fake-host.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import type { EngineRequest, EngineResult } from '../../../engines/contract/engine-request.ts';
import { EngineRegistry } from '../../../engines/engine-registry.ts';
import { FakeEngine } from '../../../engines/fake/fake-engine.ts';
import { ensureDemoAccount } from '../../../models/accounts/start-accounts.ts';
import type { Services } from '../../../services.ts';
import { reconcile } from '../../../start/reconcile.ts';
import { CompanyOfMembers, type PlayedPc } from '../../../sync/members/company-of-members.test-support.ts';
import { AgentMoves } from '../../../sync/moves/agent-moves.ts';
import { Dispatcher } from '../../../turns/dispatcher.ts';
import { RunningTurns } from '../../../turns/running-turns.ts';
import { Calls } from '../../calls.ts';
import { killCalls } from '../../log/calls.test-support.ts';
import { HeldVoice } from '../../voices/held-voice.ts';
import { pageLeg } from '../../voices/page-leg.ts';
import type { VoiceEvents } from '../../voices/voice-engine.ts';

/** A turn of an agent. */
export interface AgentTurn {
  agentId: string;
  runId: string;
  prompt: string;
  /** Its input, and what comes in while it runs. */
  given: string[];
  /** The person stopped all agent work, and this with it for good. */
  isGivenUp?: boolean;
}

/** It ends when the test says so, or when it is stopped. */
interface RunningTurn extends AgentTurn {
  end(): void;
  /** Its model fails. */
  fail(): void;
}

interface Minds {
  /** Every model but those of the agents' turns. */
  answer(text: string, signal: AbortSignal): Promise<string>;
  /** Gives what the agent says. */
  turnEnded(turn: AgentTurn, isDone: boolean): string;
}

/** A PC with all that works on it. Its runtime may be killed at any time. */
export class CallingPc {
  readonly turns = new Set<RunningTurn>();
  /** The runs that a kill ended. Some were still on their way to their model. */
  readonly #killed = new Set<string>();
  /** The runs that reached their model. One that is stopped before stands in its agent's context all the same. */
  readonly #begun = new Set<string>();
  /** Of its window to its runtime. */
  #link = new AbortController();
  #stopMoves = () => {};

  constructor(
    readonly played: PlayedPc,
    private readonly company: CompanyOfMembers,
    private readonly minds: Minds,
  ) {}

  get name(): string {
    return this.played.name;
  }

  get services(): Services {
    return this.played.services;
  }

  async open(): Promise<void> {
    const { services } = this;
    const steer = async (runId: string, text: string) => {
      const turn = [...this.turns].find((one) => one.runId === runId);
      return turn?.given.push(text) !== undefined;
    };
    const engine = Object.assign(new FakeEngine((request) => this.#run(request)), { steer });
    services.engines = new EngineRegistry({ fake: () => engine });
    await ensureDemoAccount(services);
    await services.catalog.refresh();
    services.calls.stop();
    onTestFinished(services.workStop.start());
    this.start();
    onTestFinished(async () => {
      this.#link.abort();
      this.#stopMoves();
      this.work();
      await services.dispatcher.stop();
      await services.scheduler.stop();
    });
  }

  /** As its window. */
  ask(method: string, params: object) {
    return callMethod(this.services, method, params, undefined, { signal: this.#link.signal });
  }

  /** Its window speaks with a live voice from now on, whose provider is the test. */
  async speakLive(callId: string): Promise<void> {
    const { services } = this;
    const { voices } = services.calls;
    const [account] = services.accounts.list();
    const offer = { id: 'codex-live', model: 'live', label: 'Live', paid: 'plan', available: true } as const;
    const offered = vi.spyOn(voices, 'candidates').mockReturnValue([{ account, offer }]);
    const connected = vi.spyOn(HeldVoice.prototype, 'connect').mockResolvedValue('answer');
    const opening = voices.connect(callId, pageLeg(services, callId, { key: 'pc', name: this.name }), 'offer');
    for (const spy of [offered, connected]) spy.mockRestore();
    await opening;
  }

  /** The live voice of the call hears it, and hands the task on. Gives the line's id, or nothing without such a voice. */
  hearLive(callId: string, said: string, task: string): string | undefined {
    const voice = this.services.calls.voices.main(callId);
    if (voice?.transport !== 'webrtc') return undefined;
    voice.hasSpoken = true;
    const id = voice.write?.(said);
    const tell = (event: (to: Partial<VoiceEvents>) => void) => [...voice.listeners].forEach(event);
    tell((to) => to.heard?.(said, id));
    tell((to) => to.answerStarted?.());
    tell((to) => to.delegated?.(`do ${task}`, 'next'));
    tell((to) => to.said?.(`Yes, ${task} it is.`, {}));
    tell((to) => to.answerDone?.());
    return id;
  }

  loseWindow(): void {
    this.#link.abort();
    this.#link = new AbortController();
  }

  /** All agents finish what they are at. */
  work(): void {
    for (const turn of this.turns) turn.end();
  }

  /** What failed is tried again some minutes later. */
  tryAgain(): void {
    this.services.dispatcher.takeUpAll();
  }

  async kill(): Promise<void> {
    const { services } = this;
    killCalls(services);
    this.loseWindow();
    for (const { runId } of services.turns.runner.live.keys()) this.#killed.add(runId);
    services.turns.runner.live.clear();
    this.turns.clear();
    this.#stopMoves();
    await services.dispatcher.stop();
    await services.scheduler.stop();
  }

  start(): void {
    const { services, company } = this;
    services.sync.moves = new AgentMoves(services, company.timers, () => true);
    this.#stopMoves = services.sync.moves.start();
    new Calls(services, company.timers);
    const { runIds } = reconcile(services);
    services.ownership.recover({ interruptedRuns: runIds });
    services.turns = new RunningTurns(services, { ramGate: { acquire: async () => () => {} } });
    services.turns.runner.onEnd(({ runId, stopped, work }) => {
      if (!stopped || this.#begun.has(runId)) return;
      const given = work.wakes.map(({ note = '' }) => note);
      const isGivenUp = services.workStop.stopped;
      this.minds.turnEnded({ agentId: work.agent.id, runId, prompt: '', given, isGivenUp }, false);
    });
    services.dispatcher = new Dispatcher(services);
    services.scheduler.start();
    services.dispatcher.start();
  }

  power(event: 'suspend' | 'resume'): void {
    (this.services.host as FakeHost).emitPower(event);
  }

  async #run({ agentId, runId, input, system, signal }: EngineRequest): Promise<EngineResult> {
    const given = input.map((item) => ('text' in item ? (item.text ?? '') : ''));
    // What was said before stands in front of it.
    if (agentId === 'system') return { text: await this.minds.answer(given.at(-1) ?? '', signal), stop: 'done' };
    if (this.#killed.has(runId)) return new Promise(() => {});
    this.#begun.add(runId);
    return new Promise((resolve) => {
      const end = (stop: EngineResult['stop']) => {
        if (!this.turns.delete(turn)) return;
        turn.isGivenUp = this.services.workStop.stopped;
        const text = this.minds.turnEnded(turn, stop === 'done');
        const error = { code: 'internal', message: 'The model failed.' } as const;
        resolve(stop === 'done' ? { text, stop } : { text: '', stop, ...(stop === 'error' && { error }) });
      };
      const turn: RunningTurn = {
        agentId,
        runId,
        given,
        prompt: system.volatile,
        end: () => end('done'),
        fail: () => end('error'),
      };
      this.turns.add(turn);
      signal.addEventListener('abort', () => end('interrupted'));
    });
  }
}

/** What the PCs wait for in real time elsewhere comes at the same moment whenever a call is played. */
const toFake = ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] as const;

/** The owner's two PCs and Ann's, who is a colleague. The agents work at home. */
export async function threePcs(minds: Minds) {
  vi.useFakeTimers({ now: new ManualClock().now(), toFake: [...toFake] });
  const { company, ann, ...played } = await CompanyOfMembers.start();
  // The PCs wait for real time as they close.
  onTestFinished(() => void vi.useRealTimers());
  const [home, office, anns] = [played.home, played.office, played.anns].map(
    (pc) => new CallingPc(pc, company, minds),
  ) as [CallingPc, CallingPc, CallingPc];
  const pcs = [home, office, anns];
  for (const pc of pcs) await pc.open();
  const hire = (name: string) => home.services.agents.create({ name, createdBy: humanId }).id;
  const agents = { Mara: hire('Mara'), Ben: hire('Ben'), Ida: hire('Ida') };
  const meet = async () => {
    for (const { played } of pcs)
      for (const id of [...played.offline]) {
        played.offline.delete(id);
        played.services.sync.links.tellPresence(id, true);
      }
    await company.meet(...pcs.map((pc) => pc.played));
  };
  await meet();
  return { company, pcs, home, office, anns, ann, agents, meet };
}
