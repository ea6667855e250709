import { systemId } from '../../../common/ids.ts';
import type { SetByPeople } from '../../../common/methods/chat-settings-field.ts';
import type { ChatSettings, Conversation } from '../../../common/records/conversation.ts';
import type { StatusLine } from '../../../common/records/message.ts';
import { sayOfMember } from '../../../common/records/shared-columns.ts';
import type { Services } from '../../services.ts';
import { refuseOnCompanyAgent } from '../../visibility/company-agents.ts';
import { refuseOnCompanyChat } from '../../visibility/company-chats.ts';
import { settingsToStore } from './company-room-settings.ts';
import { reclaimFiles } from './files/line-files.ts';
import { checkChatParent } from './sub-chats.ts';

export interface ChatPatch {
  title?: string;
  pinned?: boolean;
  /** Laid over the stored settings; a key given as undefined goes. */
  settings?: ChatSettings;
}

type TextSetting = {
  [Name in SetByPeople]: string extends NonNullable<ChatSettings[Name]> ? Name : never;
}[SetByPeople];

/**
 * A text that people set may be a record's id. Whether it is there, and this chat's to name, is looked at first. Whoever deletes
 * such a record (`removeChat`, `deleteLine`) takes its name out of the settings.
 */
const checks: Record<TextSetting, 'none' | ((services: Services, chatId: string, named: string) => void)> = {
  parentId: (services, chatId, parentId) => checkChatParent(services, chatId, parentId, systemId),
  // A file may still be on another PC. It opens to all who read the chat, which the owner may do: no colleague calls `chats.update`.
  image: 'none',
};

export function updateChat(services: Services, before: Conversation, patch: ChatPatch, actor: string): Conversation {
  const title = patch.title?.trim() || before.title;
  const renamed = title !== before.title;
  const changed = Object.entries(patch.settings ?? {}).flatMap(([name, value]) =>
    value === before.settings[name as keyof ChatSettings] ? [] : (name as keyof ChatSettings),
  );
  if (renamed || changed.some((name) => sayOfMember('conversations', `settings.${name}`) === 'company'))
    refuseOnCompanyChat(services, before.id);
  refuseChoicesForCompany(services, before.settings, patch.settings ?? {});
  for (const name of changed) {
    const [check, named] = [checks[name as TextSetting], patch.settings?.[name as TextSetting]];
    if (named !== undefined && typeof check === 'function') check(services, before.id, named);
  }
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
    const line: StatusLine = { type: 'renamed', text: `Renamed to ${title}`, details: { by: actor } };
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
