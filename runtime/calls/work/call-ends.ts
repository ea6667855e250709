import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { nobodysWords, type WhoseWords } from '../../visibility/whose-words.ts';
import { boundLiveCall } from '../words/nearby-words.ts';
import type { CallAtWork } from './call-at-work.ts';
import { isHeard, wordsAfterCall } from './call-speakers.ts';
import { endBlock } from './call-texts.ts';
import { callView } from './call-view.ts';
import type { EndVerdicts } from './end-verdicts.ts';
import { keepCallBlock } from './keep-call-block.ts';
import type { UnseenLines } from './unseen-lines.ts';

const keptMs = 2 * minuteMs;

interface EndedCall {
  at: number;
  /** All that was said and written in it, for nobody in particular. */
  said?: string;
  /** By agent: what it has not seen, if anything. */
  blocks: Map<string, string | undefined>;
  /** The agents whose stopped work was taken care of as the call ended. */
  decided: readonly string[];
  wokenBy: WhoseWords;
}

interface EndNeeds {
  verdicts: EndVerdicts;
  /** The free voice runs the call, and hands its end over itself. */
  talkerEnds(callId: string): boolean;
}

/** After a call each agent gets what it has not seen, and who was given something to do goes to work. */
export class CallEnds {
  readonly #ended = new Map<string, EndedCall>();

  constructor(
    private readonly services: Services,
    private readonly needs: EndNeeds,
    private readonly unseen: UnseenLines,
  ) {}

  /** Not `ended`: the call goes on on another PC. */
  end(call: CallAtWork, ended: boolean, decided: readonly string[]): void {
    const { services, needs } = this;
    const blockFor = (agentId: string) =>
      endBlock(this.unseen.of(agentId, call).lines, callView(services, call, agentId));
    const blocks = new Map(call.state.agents.map(({ agentId }) => [agentId, blockFor(agentId)]));
    this.unseen.forget(call);
    const said = endBlock(this.unseen.linesOf(call), callView(services, call));
    const now = services.clock.now();
    for (const [callId, { at }] of this.#ended) if (now - at > keptMs) this.#ended.delete(callId);
    this.#ended.set(call.id, { at: now, said, blocks, decided, wokenBy: wordsAfterCall(call) });
    if (!ended || needs.talkerEnds(call.id)) return;

    for (const [agentId, block] of blocks) keepCallBlock(services, agentId, block);
    const ask = () => this.#askVerdict(call, said, blocks, decided);
    void guardedAsync(services.log, 'call end verdict failed', ask, { callId: call.id });
  }

  /** Of a call that ended just now: all that was said and written in it. */
  said(callId: string): string | undefined {
    return this.#ended.get(callId)?.said;
  }

  /** Of a call that ended just now: what the agent has not seen of it. */
  block(callId: string, agentId: string): string | undefined {
    return this.#ended.get(callId)?.blocks.get(agentId);
  }

  /** Whether the agent's stopped work was taken care of as the call ended. */
  decided(callId: string, agentId: string): boolean {
    return this.#ended.get(callId)?.decided.includes(agentId) === true;
  }

  /** Whose word the agents follow after it. */
  wokenBy(callId: string): WhoseWords {
    return this.#ended.get(callId)?.wokenBy ?? nobodysWords;
  }

  async #askVerdict(
    call: CallAtWork,
    said: string | undefined,
    blocks: EndedCall['blocks'],
    decided: readonly string[],
  ): Promise<void> {
    const { id: callId, state, lines } = call;
    if (!said || !lines.some(isHeard) || state.agents.length === 0) return;
    const agents = state.agents.map(({ agentId, name, role }) => ({ id: agentId, name, isIn: role === 'in' }));
    const present = agents.filter(({ isIn }) => isIn);
    const toldAll = present.filter(({ id }) => !blocks.get(id));
    const ended = {
      ...{ chatId: state.conversationId, callId, agents, wokenBy: wordsAfterCall(call) },
      bound: boundLiveCall(this.services, state),
      fallback: present.flatMap(({ id }) => (blocks.get(id) ? id : [])),
      skip: (agentId: string) => decided.includes(agentId),
    };
    await this.needs.verdicts.ask(ended, said, toldAll);
  }
}
