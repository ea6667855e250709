import { agentIdsOf } from '../../../common/chats/members.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { ChatSummary, ReplyMode } from '../../../common/records/conversation.ts';
import type { Services } from '../../services.ts';

export function setReplyMode(
  services: Services,
  chatId: string,
  agentId: string,
  mode: ReplyMode,
  actor: string,
): ChatSummary {
  const modes = { ...services.chats.require(chatId).settings.replyModes, [agentId]: mode };
  if (!agentIdsOf(services.chats.members(chatId)).includes(agentId)) {
    const message = 'Only an agent member of this chat has a reply mode here.';
    throw new OstrelError('bad_request', message, { details: { agentId } });
  }
  if (mode === 'auto') delete modes[agentId];
  services.chats.update(chatId, { settings: { replyModes: Object.keys(modes).length > 0 ? modes : undefined } }, actor);
  return services.chats.summary(chatId);
}
