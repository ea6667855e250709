import { asksForTodo, hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { appTodoBlocks, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { hasLeft } from '../../visibility/colleague-turn.ts';
import { mayGive } from '../work/giving/give-rights.ts';

type AskingLine = Pick<Message, 'conversationId' | 'authorId' | 'mentions' | 'seq'>;

/** The one person whom the line of an ask names, else who spoke last. The owner gets every secret. */
function meantPerson(services: Services, line: AskingLine, widget: JsonObject): string {
  const named = line.mentions.filter(isHumanId);
  const [only] = named.length === 1 && !hasSecretField(widget) ? named : [];
  return only ?? lastPersonAuthor(services, line.conversationId, line.seq, widget) ?? humanId;
}

/** Who gets the to-do of an ask in an agent's line. */
export function askedPerson(services: Services, line: AskingLine, widget: JsonObject): string {
  const id = meantPerson(services, line, widget);
  // Where the agent may give that colleague no work, the owner is asked: a refusal would lose the question.
  return isPersonId(id) && mayGive(services, line.authorId, { kind: 'human', id }) ? id : humanId;
}

/** Whom an agent's line asks something; nothing when it asks nobody. */
export function askedInLine(services: Services, line: Message): string | undefined {
  if (line.authorKind !== 'agent' || line.meta.offer || !line.body.includes('```')) return undefined;
  if (line.meta.asks) return line.meta.asks;
  const ask = uiBlocksOf(line.body).find(({ block }) => isAskBlock(block))?.block;
  if (ask && !asksForTodo(ask)) return meantPerson(services, line, ask);
  return ask || appTodoBlocks(line.body).length > 0 ? askedPerson(services, line, ask ?? {}) : undefined;
}

/**
 * Whom an ask at this place of a chat goes to: who spoke last, but the owner gets every secret. Where no person has spoken, it is
 * the colleague who gave the work of this room, or whose own chat it is.
 */
export function lastPersonAuthor(
  services: Services,
  chatId: string,
  seq: number,
  widget?: JsonObject,
): string | undefined {
  if (widget && hasSecretField(widget)) return undefined;
  const { chats, tasks, log } = services;
  return guarded(log, 'last author not looked up', () => {
    const author = chats.messageStore.lastHumanAuthor(chatId, seq);
    if (!author) return colleagueWhoGave(services, tasks.repo.get(chatId)) ?? onlyPersonIn(chats, chatId);
    return isPersonId(author) && !chats.isMember(chatId, author) ? undefined : author;
  });
}

export function colleagueWhoGave(services: Services, task: Task | undefined): string | undefined {
  const gave = [task?.assignedBy, task?.createdBy].find((id) => id !== undefined && isPersonId(id));
  return gave && !hasLeft(services, gave) ? gave : undefined;
}

export function onlyPersonIn(chats: Services['chats'], chatId: string): string | undefined {
  const [only, ...others] = chats.members(chatId).filter(({ kind }) => kind === 'human');
  return others.length === 0 ? only?.memberId : undefined;
}
