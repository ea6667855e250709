import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import { meantBy } from '../../../../common/named.ts';
import type { LiveCallAgent } from '../../../../common/records/call.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import type { Log } from '../../../../machine/log/log.ts';
import type { CallHub } from '../../hub/call-hub.ts';
import type { LiveCall } from '../../hub/live-call.ts';
import { addressesEveryone, matchAgentNames } from './match-names.ts';
import type { SwitchboardMoment } from './switchboard-texts.ts';

const answerMs = 4000;

interface SwitchboardNeeds {
  clock: Clock;
  timers: Timers;
  log: Pick<Log, 'info'>;
  /** A small, fast model's answer, raw. */
  ask(call: LiveCall, listening: LiveCallAgent[], moment: SwitchboardMoment, signal: AbortSignal): Promise<unknown>;
  /** The chat lets it in. An agent that may come into the room is added to it. */
  mayJoin(call: LiveCall, agentId: string): boolean;
}

interface SwitchboardState {
  queue: SerialQueue;
  /** Their numbers. What was asked before the newest sentence is void, and so is a question about an older answer. */
  sentence: number;
  answer: number;
  asking?: AbortController;
}

/** The switchboard of a call: who is to speak after a sentence of the person, and after an agent's answer. */
export class Switchboard {
  readonly #states = new WeakMap<LiveCall, SwitchboardState>();

  constructor(
    private readonly hub: CallHub,
    private readonly needs: SwitchboardNeeds,
  ) {
    hub.listen({
      sentence: (call, text) => this.#sentence(call, text),
      answerDone: (call, agentId) => this.#answered(call, agentId),
      ended: (call) => this.#states.get(call)?.asking?.abort(),
    });
  }

  #sentence(call: LiveCall, sentence: string): void {
    const state = this.#stateOf(call);
    state.sentence++;
    // An older question can only hold this one up.
    state.asking?.abort();
    const listening = call.withRole('listening');
    if (listening.length === 0) this.hub.setVoiceMode(call, 'live');
    // Whoever is alone with the person is meant anyway, and its voice answers.
    if (call.state.agents.filter(({ role }) => role !== 'out').length < 2) return;
    const named = this.#named(call, sentence);
    if (named.length > 0) this.#address(call, named);
    // The model of the free voice chooses by itself who answers.
    else if (listening.length > 0 && (call.state.floor || !isFree(call))) this.#ask(call, state, { sentence });
  }

  #answered(call: LiveCall, agentId: string): void {
    if (!call.state.floor || call.isSilenced || call.withRole('listening').length === 0) return;
    const state = this.#stateOf(call);
    state.answer++;
    this.#ask(call, state, { answered: agentId });
  }

  /** Without a model. In a call with the whole company "everyone" means those who are in. */
  #named(call: LiveCall, sentence: string): string[] {
    const { agents, scope } = call.state;
    const present = agents.filter(({ role }) => role !== 'out');
    const named = matchAgentNames(
      sentence,
      present.map(({ agentId, name }) => ({ id: agentId, name })),
    );
    const everyone = present.filter(({ role }) => scope !== 'system' || role === 'in').map(({ agentId }) => agentId);
    const ids = named.length === 0 && addressesEveryone(sentence) ? everyone : named;
    return ids.filter((id) => call.agent(id)?.role === 'in' || this.needs.mayJoin(call, id));
  }

  #address(call: LiveCall, agentIds: string[]): void {
    this.#bringIn(call, agentIds, () => 'named in the call');
    this.hub.setVoiceMode(call, 'live');
    this.needs.log.info('gate', { callId: call.id, by: 'name', pick: agentIds });
    // The free voice answers for each of them.
    if (!call.state.stop && !isFree(call)) this.hub.parts.addressed?.(call, agentIds);
    this.hub.floor.step(call, { type: 'named', agentIds });
  }

  #ask(call: LiveCall, state: SwitchboardState, moment: SwitchboardMoment): void {
    const { sentence, answer: answered } = state;
    const isVoid = () => state.sentence !== sentence || call.isSilenced || !this.hub.has(call);
    const decide = async () => {
      if (isVoid() || ('answered' in moment && state.answer !== answered)) return;
      const startedAt = this.needs.clock.now();
      const listening = call.withRole('listening');
      call.change({ gate: { pending: true } });
      const answer = parseSwitchboardAnswer(await this.#answer(call, state, listening, moment), listening);
      if (!this.hub.has(call)) return;
      call.change({ gate: { pending: false } });
      const ms = this.needs.clock.now() - startedAt;
      const { live, bids } = answer ?? { live: undefined, bids: [] };
      this.needs.log.info('gate', { callId: call.id, by: 'raze', isVoid: isVoid(), live, bids: bids.length, ms });
      if (!isVoid()) this.#decide(call, answer ?? { live: true, bids: [] }, 'sentence' in moment);
    };
    state.queue.run(decide).catch((error) => this.hub.needs.warn('gate failed', call.id, error));
  }

  /** Nothing when the model fails or takes too long: then the voice answers. */
  async #answer(
    call: LiveCall,
    state: SwitchboardState,
    listening: LiveCallAgent[],
    moment: SwitchboardMoment,
  ): Promise<unknown> {
    const asking = new AbortController();
    state.asking = asking;
    const aborted = new Promise<undefined>((resolve) => {
      asking.signal.addEventListener('abort', () => resolve(undefined), { once: true });
    });
    const timer = this.needs.timers.set(() => asking.abort(), answerMs);
    try {
      return await Promise.race([this.needs.ask(call, listening, moment, asking.signal), aborted]);
    } catch (error) {
      this.needs.log.info('gate: raze failed', { callId: call.id, error });
      return undefined;
    } finally {
      this.needs.timers.clear(timer);
    }
  }

  #decide(call: LiveCall, { live, bids }: SwitchboardAnswer, isSentence: boolean): void {
    const welcome = bids.filter(
      ({ agentId }) => call.agent(agentId)?.role === 'listening' && this.needs.mayJoin(call, agentId),
    );
    if (isSentence) this.hub.setVoiceMode(call, live ? 'live' : 'quiet');
    if (call.state.floor) this.hub.floor.step(call, { type: 'bids', bids: welcome });
    if (call.state.floor || !isSentence || welcome.length === 0) return;
    const ids = welcome.map(({ agentId }) => agentId);
    const aboutOf = (id: string) => welcome.find(({ agentId }) => agentId === id)?.about;
    this.#bringIn(call, ids, (id) => aboutOf(id) || 'picked by the switchboard');
    if (!call.state.stop) for (const id of ids) this.hub.parts.addressed?.(call, [id], aboutOf(id));
  }

  #bringIn(call: LiveCall, agentIds: string[], whyOf: (agentId: string) => string): void {
    for (const agentId of agentIds) {
      if (call.agent(agentId)?.role === 'in') continue;
      this.hub.setRole(call, { agentId, role: 'in', by: 'gate', why: whyOf(agentId) });
    }
  }

  #stateOf(call: LiveCall): SwitchboardState {
    const state = this.#states.get(call) ?? { queue: new SerialQueue(), sentence: 0, answer: 0 };
    this.#states.set(call, state);
    return state;
  }
}

function isFree({ state }: LiveCall): boolean {
  return state.voice?.transport === 'device-speech';
}

const mostBids = 2;
const aboutChars = 80;

interface SwitchboardAnswer {
  /** The voice answers the person. */
  live: boolean;
  bids: { agentId: string; about: string }[];
}

/** Nothing when the model gave no usable answer. It may call an agent by its name. */
function parseSwitchboardAnswer(
  raw: unknown,
  listening: readonly { agentId: string; name: string }[],
): SwitchboardAnswer | undefined {
  const answer = typeof raw === 'string' ? tryParseJson(raw.trim().replace(/^```(?:json)?|```$/gi, '')) : raw;
  if (!isPlainObject(answer) || typeof answer.live !== 'boolean' || !Array.isArray(answer.bids)) return undefined;
  const agents = listening.map(({ agentId, name }) => ({ id: agentId, name }));
  const bids = new Map<string, string>();
  for (const bid of answer.bids as unknown[]) {
    const { agentId, about } = isPlainObject(bid) ? bid : { agentId: bid, about: '' };
    if (typeof agentId !== 'string') continue;
    const meant = meantBy(agentId, agents, ({ name }) => name);
    if (meant.is !== 'one' || bids.has(meant.thing.id) || bids.size === mostBids) continue;
    bids.set(meant.thing.id, typeof about === 'string' ? firstChars(oneLine(about), aboutChars) : '');
  }
  return { live: answer.live, bids: Array.from(bids, ([agentId, about]) => ({ agentId, about })) };
}
