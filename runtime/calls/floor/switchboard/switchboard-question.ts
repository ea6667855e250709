import type { LiveCallAgent } from '../../../../common/records/call.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { WordsBound } from '../../../models/helper-calls/bound-words.ts';
import { leanAvailable, leanTiers } from '../../../models/helper-calls/lean/lean-candidates.ts';
import { leanPlanCall } from '../../../models/helper-calls/lean/lean-plan-call.ts';
import type { TextConversation } from '../../../models/helper-calls/text-conversation.ts';
import { lookUp } from '../../../org/agent-texts/look-up.ts';
import { besideName } from '../../../org/agent-texts/told-of-agents.ts';
import type { Services } from '../../../services.ts';
import { callVoiceText } from '../../../turns/sessions/call-voice-text.ts';
import type { LiveCall } from '../../hub/live-call.ts';
import { boundLiveCall } from '../../words/nearby-words.ts';
import { mayTellWork } from '../../words/work-lines.ts';
import {
  type AgentCard,
  type SwitchboardMoment,
  switchboardInput,
  switchboardPrompt,
  switchboardSchema,
} from './switchboard-texts.ts';

const purpose = 'call gate';
const hedgeMs = 2 * secondMs;
const deadlineMs = 4 * secondMs;
const questionsOfSession = 20;
const shownQuests = 3;

/** Asks a small, fast model who is to speak next in a call. */
export class SwitchboardQuestion {
  readonly #sessions = new WeakMap<LiveCall, { text: TextConversation; asked: number; bound: WordsBound }>();

  constructor(private readonly services: Services) {}

  async ask(
    call: LiveCall,
    listening: LiveCallAgent[],
    moment: SwitchboardMoment,
    signal: AbortSignal,
  ): Promise<unknown> {
    const { services } = this;
    const bound = boundLiveCall(services, call.state);
    // Everybody sees what it says that an agent has to add.
    const mayTell = mayTellWork(services, call.state.conversationId, bound.nearby);
    const cards = listening.map((agent) => this.#card(agent, mayTell(agent.agentId)));
    const input = services.secrets.redact(switchboardInput(call.state, cards, moment));
    const request = {
      purpose,
      system: switchboardPrompt,
      schema: switchboardSchema,
      effort: 'low',
      signal,
      hedgeMs,
    } as const;
    const tier = leanTiers[purpose];
    const lean = leanAvailable(services, purpose) && (await leanPlanCall(services, { ...request, bound, input, tier }));
    if (lean) return lean.text;
    signal.throwIfAborted();
    const answer = await this.#session(call, bound).say({ input, signal, deadlineMs });
    return answer.structured ?? answer.text;
  }

  close(call: LiveCall): void {
    this.#sessions.get(call)?.text.close();
    this.#sessions.delete(call);
  }

  /** A session grows with each question, and so does its time to an answer. */
  #session(call: LiveCall, bound: WordsBound): TextConversation {
    const known = this.#sessions.get(call);
    if (known && known.asked < questionsOfSession && known.bound.nearby === bound.nearby) {
      known.asked++;
      return known.text;
    }
    known?.text.close();
    const history = { lines: 0, chars: 0 };
    const asked = {
      purpose,
      label: purpose,
      system: switchboardPrompt,
      schema: switchboardSchema,
      effort: 'low',
      history,
    } as const;
    const text = callVoiceText(this.services)({ ...asked, bound });
    this.#sessions.set(call, { text, asked: 1, bound });
    return text;
  }

  #card({ agentId, name, doing }: LiveCallAgent, mayTell: boolean): AgentCard {
    const { agents, tasks } = this.services;
    const role = besideName(agents.get(agentId));
    if (!mayTell) return { agentId, name, role, quests: [] };
    const quests = lookUp(this.services, () =>
      tasks
        .openFor(agentId)
        .filter(({ parentId }) => !parentId)
        .slice(0, shownQuests)
        .map(({ title }) => title),
    );
    return { agentId, name, role, doing, quests: quests ?? [] };
  }
}
