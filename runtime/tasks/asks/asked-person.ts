import { hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { appTodoBlocks, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { mayGive } from '../work/giving/give-rights.ts';
import { lastPersonAuthor } from './last-person-author.ts';

type AskingLine = Pick<Message, 'conversationId' | 'authorId' | 'mentions' | 'seq'>;

/** Whom an ask in an agent's line goes to: the one person whom the line names, else who spoke last, else the owner. */
export function askedPerson(services: Services, line: AskingLine, widget: JsonObject): string {
  const named = line.mentions.filter(isHumanId);
  const [only] = named.length === 1 && !hasSecretField(widget) ? named : [];
  const asked = only ?? lastPersonAuthor(services, line.conversationId, line.seq, widget);
  // Where the agent may give that colleague no work, the owner is asked: a refusal would lose the question.
  const isColleague = isPersonId(asked) && mayGive(services, line.authorId, { kind: 'human', id: asked });
  return asked && isColleague ? asked : humanId;
}

/** The same for a whole line; nothing when it asks nobody. */
export function askedInLine(services: Services, line: Message): string | undefined {
  if (line.authorKind !== 'agent' || line.meta.offer || !line.body.includes('```')) return undefined;
  if (line.meta.asks) return line.meta.asks;
  const ask = uiBlocksOf(line.body).find(({ block }) => isAskBlock(block))?.block;
  return ask || appTodoBlocks(line.body).length > 0 ? askedPerson(services, line, ask ?? {}) : undefined;
}
