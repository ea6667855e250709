import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { TalkerCall } from '../talker/talker-call.ts';
import { boundLiveCall } from '../words/nearby-words.ts';
import { hasLeftChat } from '../words/voice-agent.ts';
import type { CallAtWork } from './call-at-work.ts';
import { isSaidToAgents, wordsAfterCall } from './call-speakers.ts';
import { endBlock } from './call-texts.ts';
import { callView } from './call-view.ts';
import type { EndedCall, EndVerdicts } from './end-verdicts.ts';
import { keepCallBlock } from './keep-call-block.ts';
import type { UnseenLines } from './unseen-lines.ts';

const deadlineMs = 30 * secondMs;

interface EndNeeds {
  verdicts: EndVerdicts;
  /** Hands over the free voice of the call, if it had one. */
  takeTalker(callId: string): Pick<TalkerCall, 'model' | 'speaker' | 'unanswered'> | undefined;
}

/** After a call each agent gets what it has not seen, and who was given something to do goes to work. */
export class CallEnds {
  constructor(
    private readonly services: Services,
    private readonly needs: EndNeeds,
    private readonly unseen: UnseenLines,
  ) {}

  /** Not `ended`: the call goes on on another PC, which brings the agents the rest. */
  end(call: CallAtWork, ended: boolean, decided: readonly string[]): void {
    const { services, needs, unseen } = this;
    const { conversationId } = call.state;
    if (!ended) {
      const talker = needs.takeTalker(call.id);
      talker?.model.close();
      services.calls.log.addToShare(call.id, { read: unseen.readBy(call) });
      services.calls.log.leaveToHolder(conversationId, call.id, talker?.unanswered ?? []);
    }
    const left = new Map(call.state.agents.map(({ agentId }) => [agentId, unseen.of(agentId, call).lines]));
    const blockFor = (agentId: string) => endBlock(left.get(agentId) ?? [], callView(services, call, agentId));
    const blocks = new Map(call.state.agents.map(({ agentId }) => [agentId, blockFor(agentId)]));
    unseen.forget(call);
    if (!ended) return;

    const said = endBlock(unseen.linesOf(call), callView(services, call));
    const agents = call.state.agents.flatMap(({ agentId: id, name, role }) => {
      const wasIn = call.record.attendance?.some((one) => one.id === id) !== false;
      return wasIn && !hasLeftChat(services, conversationId, id) ? { id, name, isIn: role === 'in' } : [];
    });
    for (const [agentId, block] of blocks) keepCallBlock(services, agentId, block);

    const asked = {
      chatId: conversationId,
      callId: call.id,
      agents,
      wokenBy: wordsAfterCall(call),
      bound: boundLiveCall(services, call.state),
      skip: (agentId: string) => decided.includes(agentId),
      unread: (agentId: string) => blocks.get(agentId),
      asked: (agentId: string) =>
        (left.get(agentId) ?? []).flatMap((line) => (isSaidToAgents(line) && line.messageId ? line.messageId : [])),
    };
    const talker = needs.takeTalker(call.id);
    const ask = async () => {
      if (!said || agents.length === 0) return;
      const { log } = services.calls;
      await log.lostPcs.heard(call.record.startedAt);
      // The person went on with it at another PC, which sees to what was asked for. One that has ended it may not know of that.
      const now = log.record(conversationId, call.id);
      if (now?.endedAt === undefined && !services.pcs.isThisPc(now?.pc)) {
        log.leaveToHolder(conversationId, call.id, talker?.unanswered ?? []);
        return;
      }
      if (talker) await this.#askTalker(talker, asked, said);
      else if (call.lines.some(isSaidToAgents)) {
        const present = agents.filter(({ isIn }) => isIn);
        const toldAll = present.filter(({ id }) => !blocks.get(id));
        const fallback = present.flatMap(({ id }) => (blocks.get(id) ? id : []));
        await needs.verdicts.ask({ ...asked, fallback }, said, toldAll);
      }
    };
    void guardedAsync(services.log, 'call end verdict failed', ask, { callId: call.id }).then(() =>
      talker?.model.close(),
    );
  }

  /** The model that spoke knows the call. */
  #askTalker(
    { speaker, model }: Pick<TalkerCall, 'model' | 'speaker'>,
    asked: Omit<EndedCall, 'fallback'>,
    said: string,
  ): Promise<void> {
    const fallback = speaker.team?.inCall.map(({ id }) => id) ?? [speaker.agentId];
    return this.needs.verdicts.apply(
      { ...asked, fallback },
      async (question) => (await model.say({ input: `${question}\n\n${said}`, deadlineMs })).text,
    );
  }
}
