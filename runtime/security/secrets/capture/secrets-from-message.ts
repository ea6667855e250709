import { OstrelError, throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import { isOtherHuman } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { findSecrets, insideSecretHandle } from '../../../../common/redaction/find-secrets.ts';
import { refuseWriter } from '../../../org/chats/lines/refuse-writer.ts';
import type { Services } from '../../../services.ts';
import { refuseOnCompanyAgent } from '../../../visibility/company-agents.ts';
import { answerSecretKind } from '../answers/answer-secret-kind.ts';
import { wholeValuePositions } from '../masking/whole-value.ts';
import { labelBeforeValue } from './secret-label.ts';
import { type Candidate, storeFoundSecrets } from './store-found-secrets.ts';

interface FromMessage {
  ids: string[];
  /** The stored secrets of which the marked password may be one. Nothing was done then. */
  known?: { id: string; name: string }[];
}

/**
 * Stores the marked piece of a message, else every key in it, and edits the message to show the handles. `as`: which stored
 * secret a marked password is, "new" for none of them, or "ask" to be told which there are.
 */
export function secretsFromMessage(
  services: Pick<Services, 'secrets' | 'chats' | 'agents' | 'kv' | 'pcs'>,
  by: string,
  messageId: string,
  marked?: string,
  as?: string,
): Promise<FromMessage> {
  const { chats, secrets } = services;
  return secrets.captures.run(async () => {
    const message = chats.message(messageId) ?? throwNotFound('Message');
    checkChangeableMessage(services, message);
    const candidates = marked === undefined ? findSecrets(message.body) : [markedSecret(message.body, marked.trim())];
    const [first] = candidates;
    if (!first) throwBadRequest('This message holds no key.');
    const alike = as && marked !== undefined && first.kind === 'password' ? await secrets.holding(first.value) : [];
    if (as === 'ask' && alike.length > 0)
      return { ids: [], known: alike.map((id) => ({ id, name: secrets.nameOf(id) ?? id })) };
    const is = as === 'new' || alike.includes(as ?? '') ? as : undefined;
    const { text, ids } = await storeFoundSecrets(services, message.body, candidates, message.conversationId, is);
    if (text !== message.body) chats.edit(message.id, text, message.authorId, { hiddenBy: by });
    return { ids };
  });
}

/** Before anything is stored. */
export function checkChangeableMessage(
  services: Pick<Services, 'agents' | 'chats' | 'kv' | 'pcs'>,
  message: Message,
): void {
  const { authorId, authorKind, kind, state } = message;
  // The value would be gone on this PC alone.
  refuseOnCompanyAgent(services, authorId);
  if (isOtherHuman(authorId))
    throw new OstrelError('forbidden', 'Only the person who wrote this message can change it.');
  if (state === 'streaming') throw new OstrelError('conflict', 'This message is still being written.');
  if (authorKind === 'human' && kind !== 'text') throwBadRequest('Only a text message can change.');
  if (authorKind === 'human') refuseWriter(services, message.conversationId, message);
}

function markedSecret(body: string, value: string): Candidate {
  if (insideSecretHandle(body, value)) throwBadRequest('That is a secret handle – its value is stored already.');
  const [position] = wholeValuePositions(body, value);
  if (position === undefined) {
    throwBadRequest(
      "The marked text is not in this message as a whole (an app's code keeps its own) – mark the value itself.",
    );
  }
  const [known] = findSecrets(value);
  if (known?.value === value) return known;
  const answer = { field: { name: '', label: labelBeforeValue(body, position) }, value };
  const kind = answerSecretKind(answer, [answer]);
  return { value, name: 'Secret from chat', kind };
}
