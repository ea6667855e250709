import { isFileId } from '../../../../common/ids.ts';
import { chatPartner } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { runsInChat } from '../../data/organisation.ts';
import { AgentAvatar } from './agent-avatar.tsx';
import { Avatar, type AvatarLook } from './avatar.tsx';

export function ChatAvatar({ chat, ...given }: Pick<AvatarLook, 'size' | 'onClick'> & { chat: Chat }) {
  const look = { ...given, working: runsInChat(chat.id).length > 0 };
  const { image } = chat.settings;
  const partner = chatPartner(chat);
  if (!image && partner) return <AgentAvatar agentId={partner.memberId} {...look} />;
  const avatar = image ? ({ kind: isFileId(image) ? 'image' : 'emoji', value: image } as const) : undefined;
  return <Avatar name={chatTitle(chat)} avatar={avatar} seed={chat.id} {...look} />;
}
