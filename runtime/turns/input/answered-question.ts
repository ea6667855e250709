// Where several mails are spoken of, reports of some stand below the question of another. A yes is for the question.
import { splitMessageParts } from '../../../common/blocks/message/split-message-parts.ts';
import { isOwnersOwn, isWords, type Message } from '../../../common/records/message.ts';
import { isPlainYes } from '../../../common/text/plain-yes.ts';

/** The last question since the owner's last words, when the line says yes and nothing besides. `before` the line. */
export function answeredQuestion(before: readonly Message[], { body }: Pick<Message, 'body'>): Message | undefined {
  if (!isPlainYes(body)) return undefined;
  const since = before.slice(before.findLastIndex(isOwnersOwn) + 1);
  return since.findLast((line) => line.authorKind === 'agent' && isWords(line) && asksSomething(line.body));
}

/** A block or a mini-app asks without a question mark. */
export function asksSomething(text: string): boolean {
  return isQuestion(text) || splitMessageParts(text).some(({ kind }) => kind === 'ui' || kind === 'app');
}

export function isQuestion(text: string): boolean {
  return /[?？؟]/.test(text);
}
