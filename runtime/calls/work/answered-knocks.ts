import { inQuotes } from '../../../common/text/in-quotes.ts';
import { guarded } from '../../../machine/log/log.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { lastingWords } from '../../visibility/whose-words.ts';
import type { CallHub } from '../hub/call-hub.ts';
import type { CallToAgents } from './call-to-agents.ts';

/** An agent that knocked learns what came of it, as one that rang does: else it would take what it wanted to say for said. */
export function answerKnocks(services: Services, hub: CallHub, toAgents: Pick<CallToAgents, 'speakUp'>): void {
  hub.listen({
    knocked(call, agentId, { why, whose, isOverheard }, { role, by }) {
      // Whom the switchboard lets in, it tells by itself what to say.
      if (role === 'in' && by !== 'gate') {
        const text = isOverheard
          ? `They let me in. Others hear this call, too: I say only what is for them of what I knocked for, and write the rest in my chat with the person: ${why}`
          : `They let me in, and I say now what I knocked for: ${why}`;
        toAgents.speakUp(call, agentId, { text, whose });
      }
      const agent = services.agents.get(agentId);
      if (role === 'in' || !agent || agent.archivedAt !== undefined) return;
      const about = inQuotes(services.secrets.redact(why));
      const note = `I knocked at the person's call about ${about}, and did not get to speak there. I write what I wanted in this chat, or call again later when it still matters.`;
      const wake = () => {
        // Others read in the call's chat.
        const conversationId = openDirectChat(services, agentId, services.pcs.person());
        const coalesceKey = chatCoalesceKey(conversationId);
        services.wakes.wake({
          agentId,
          reason: 'message',
          conversationId,
          coalesceKey,
          note,
          wokenBy: lastingWords(whose),
        });
      };
      guarded(services.log, 'knock not answered', wake, { agentId });
    },
  });
}
