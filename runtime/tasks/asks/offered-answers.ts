import { yesNoOptions } from '../../../common/blocks/catalog/aliases.ts';
import { type JsonObject, trimmed } from '../../../common/json.ts';
import { choiceOptions } from '../../../common/tasks/cards/waiting-card.ts';
import { isPlainYes } from '../../../common/text/plain-yes.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';

/** Whether these words are one of the answers that an ask offers as buttons. */
export function offers(widget: JsonObject | undefined, reply: string): boolean {
  const offered = offeredWords(widget);
  return offered.map(spoken).includes(spoken(reply)) || (isPlainYes(reply) && offered.some(isPlainYes));
}

/** Whoever dictates "No" sends "No." */
export function spoken(words: string): string {
  return withoutEnd(words.toLowerCase(), /[\s.!,]/);
}

function offeredWords({ type, options, confirmLabel }: JsonObject = {}): readonly string[] {
  if (type === 'choice') return choiceOptions(options).map(({ label }) => label);
  if (type === 'confirm') return [trimmed(confirmLabel) || 'Done'];
  return type === 'approve' ? yesNoOptions : [];
}
