import type { ChatSettings, Conversation } from '../../../common/records/conversation.ts';
import { sayOfMember } from '../../../common/records/shared-columns.ts';
import type { Services } from '../../services.ts';
import { refuseOnCompanyAgent } from '../../visibility/company-agents.ts';
import { refuseOnCompanyChat } from '../../visibility/company-chats.ts';
import { settingsToStore } from './chat-settings.ts';
import { reclaimFiles } from './files/line-files.ts';

export interface ChatPatch {
  title?: string;
  pinned?: boolean;
  /** Laid over the stored settings; a key given as undefined goes. */
  settings?: ChatSettings;
}

export function updateChat(services: Services, before: Conversation, patch: ChatPatch, actor: string): Conversation {
  const title = patch.title?.trim() || before.title;
  const renamed = title !== before.title;
  const changed = Object.entries(patch.settings ?? {}).flatMap(([name, value]) =>
    value === before.settings[name as keyof ChatSettings] ? [] : (name as keyof ChatSettings),
  );
  if (renamed || changed.some((name) => sayOfMember('conversations', `settings.${name}`) === 'company'))
    refuseOnCompanyChat(services, before.id);
  refuseChoicesForCompany(services, before.settings, patch.settings ?? {});
  const chat = {
    ...before,
    title,
    titleNamed: before.titleNamed || renamed,
    pinned: patch.pinned ?? before.pinned,
    settings: settingsToStore(before.id, { ...before.settings, ...patch.settings, ...(renamed && { namedBy: actor }) }),
    updatedAt: services.clock.now(),
  };
  services.chats.conversationStore.update(chat);

  const oldImage = before.settings.image;
  if (oldImage && oldImage !== chat.settings.image) reclaimFiles(services, () => [oldImage]);
  if (renamed) {
    const line = { type: 'renamed', text: `Renamed to ${title}`, details: { by: actor } };
    services.chats.status(chat.id, line, { authorId: actor });
  } else services.chats.emitConversation(chat.id);
  return chat;
}

/** How an agent thinks is chosen where it works. */
function refuseChoicesForCompany(services: Services, before: ChatSettings, patch: ChatSettings): void {
  for (const key of ['models', 'modelHints', 'efforts', 'temperatures'] as const)
    for (const [agentId, choice] of Object.entries(patch[key] ?? {}))
      if (choice !== before[key]?.[agentId]) refuseOnCompanyAgent(services, agentId);
}
