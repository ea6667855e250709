import type { Message, ModelHint } from '../../../common/records/message.ts';
import { addressedAgents, chatModelHintFor, latestPersonLine } from '../../models/chat-model-choice.ts';
import { withHome } from '../../models/home/nearby-line.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';

const linesLookedAt = 200;

/** What people, or agents at home, wrote that the agent has not answered yet, and the newest line, from which it would go on. */
export function linesToAnswer(services: Services, agentId: string, chatId: string): Message[] {
  const lines = services.chats.messages(chatId, { limit: linesLookedAt });
  const answered = lines.findLast(({ authorId, state }) => authorId === agentId && state === 'final')?.seq ?? 0;
  // A reminder may have come in between.
  const dealtWith = Math.min(answered, readSeqOf(services, agentId, chatId));
  const newest = latestPersonLine(services, chatId)?.seq;
  const isTheirs = ({ authorId, authorKind, meta }: Message) =>
    authorKind === 'human' || (authorId !== agentId && meta.toldAtHome !== undefined);
  return lines.filter((line) => isTheirs(line) && (line.seq > dealtWith || line.seq === newest));
}

/** The person has these lines answered by another model than the one that they were written for. */
export function repickLines(services: Services, agentId: string, chatId: string, model: string): void {
  const { db, chats } = services;
  const [{ settings }, members] = [chats.require(chatId), chats.members(chatId)];
  const hint = withHome(services, chatModelHintFor(settings, agentId, { model }));
  const lines = linesToAnswer(services, agentId, chatId);
  db.tx(() => {
    for (const line of lines)
      if (line.authorKind === 'human' && addressedAgents(line, members).includes(agentId))
        pickFor(services, line, hint);
  });
}

export function pickFor(services: Services, line: Message, modelHint: ModelHint | undefined): void {
  const { modelHint: _, ...meta } = line.meta;
  const picked = { ...line, meta: { ...meta, ...(modelHint && { modelHint }) } };
  services.chats.messageStore.update(picked);
  publishMessage(services, picked, 'message.updated');
}
