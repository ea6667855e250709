import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';
import { boundLiveCall } from '../words/nearby-words.ts';
import type { NamedAgent } from '../words/verdict/verdict-texts.ts';
import { hasLeftChat } from '../words/voice-agent.ts';
import type { CallAtWork } from './call-at-work.ts';
import { isHeard, wordsAfterCall } from './call-speakers.ts';
import { endBlock } from './call-texts.ts';
import { callView } from './call-view.ts';
import type { EndedCall, EndVerdicts } from './end-verdicts.ts';
import { keepCallBlock } from './keep-call-block.ts';
import type { UnseenLines } from './unseen-lines.ts';

const keptMs = 2 * minuteMs;

/** What is known of a call that ended just now. */
interface Ended {
  at: number;
  /** All that was said and written in it, for nobody in particular. */
  said?: string;
  /** Whom it may have given something to do. */
  agents: (NamedAgent & { isIn: boolean })[];
  /** By agent: what it has not seen, if anything. */
  blocks: ReadonlyMap<string, string | undefined>;
  /** The agents whose stopped work was taken care of as the call ended. */
  decided: readonly string[];
  /** Whose word the agents follow after it. */
  wokenBy: WhoseWords;
}

interface EndNeeds {
  verdicts: EndVerdicts;
  /** The free voice runs the call, and hands its end over itself. */
  talkerEnds(callId: string): boolean;
}

/** After a call each agent gets what it has not seen, and who was given something to do goes to work. */
export class CallEnds {
  readonly #ended = new Map<string, Ended>();

  constructor(
    private readonly services: Services,
    private readonly needs: EndNeeds,
    private readonly unseen: UnseenLines,
  ) {}

  /** Not `ended`: the call goes on on another PC, which brings the agents the rest. */
  end(call: CallAtWork, ended: boolean, decided: readonly string[]): void {
    const { services, needs, unseen } = this;
    if (!ended) services.calls.log.addToShare(call.id, { read: unseen.readBy(call) });
    const { conversationId } = call.state;
    const blockFor = (agentId: string) => endBlock(unseen.of(agentId, call).lines, callView(services, call, agentId));
    const blocks = new Map(call.state.agents.map(({ agentId }) => [agentId, blockFor(agentId)]));
    unseen.forget(call);
    if (!ended) return;

    const said = endBlock(unseen.linesOf(call), callView(services, call));
    const agents = call.state.agents.flatMap(({ agentId: id, name, role }) => {
      const wasIn = call.record.attendance?.some((one) => one.id === id) !== false;
      return wasIn && !hasLeftChat(services, conversationId, id) ? { id, name, isIn: role === 'in' } : [];
    });
    const now = services.clock.now();
    for (const [callId, { at }] of this.#ended) if (now - at > keptMs) this.#ended.delete(callId);
    const known: Ended = { at: now, said, agents, blocks, decided, wokenBy: wordsAfterCall(call) };
    this.#ended.set(call.id, known);
    for (const [agentId, block] of blocks) keepCallBlock(services, agentId, block);
    if (needs.talkerEnds(call.id) || !said || !call.lines.some(isHeard) || agents.length === 0) return;

    const present = agents.filter(({ isIn }) => isIn);
    const asked = { ...this.asked(conversationId, call.id, known), bound: boundLiveCall(services, call.state) };
    const toldAll = present.filter(({ id }) => !blocks.get(id));
    const fallback = present.flatMap(({ id }) => (blocks.get(id) ? id : []));
    const ask = () => needs.verdicts.ask({ ...asked, fallback }, said, toldAll);
    void guardedAsync(services.log, 'call end verdict failed', ask, { callId: call.id });
  }

  get(callId: string): Ended | undefined {
    return this.#ended.get(callId);
  }

  /** What the question says who has something to do now. */
  asked(chatId: string, callId: string, { agents, wokenBy, decided, blocks }: Ended): Omit<EndedCall, 'fallback'> {
    return {
      ...{ chatId, callId, agents, wokenBy },
      skip: (agentId) => decided.includes(agentId),
      unread: (agentId) => blocks.get(agentId),
    };
  }
}
