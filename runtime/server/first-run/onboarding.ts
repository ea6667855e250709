import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { ownTopManager } from '../../org/agents/own-agents.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { onboardingGreeting } from '../../prompts/onboarding/onboarding-greeting.ts';
import type { Services } from '../../services.ts';

/** Opens and ends the first run. */
export class Onboarding {
  constructor(private readonly services: Services) {}

  reset(): void {
    this.services.settings.update({ onboarding: { completed: false, step: 'ai' } });
  }

  /** Ends it in a conversation: the person's chat with the Manager, which begins with a greeting. */
  start(): { conversationId: string } {
    const { settings, log } = this.services;
    const manager = ownTopManager(this.services);
    if (!manager) throw new OstrelError('not_found', 'There is no Manager on the team.');
    const conversationId = openDirectChat(this.services, humanId, manager.id);
    this.#greet(conversationId, manager.id);
    settings.update({ onboarding: { completed: true, step: 'done' } });
    log.info('first run done', { managerId: manager.id, conversationId });
    return { conversationId };
  }

  #greet(conversationId: string, managerId: string): void {
    const { chats, db } = this.services;
    const { start, answer } = onboardingGreeting(this.services);
    const [last] = chats.messages(conversationId, { limit: 1 });
    if (!answer || (last?.authorId === managerId && last.body === answer)) return;
    db.tx(() => {
      if (start) chats.send({ conversationId, authorId: humanId, authorKind: 'human', body: start, deliver: false });
      chats.send({ conversationId, authorId: managerId, body: answer });
    });
  }
}
