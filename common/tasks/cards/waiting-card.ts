import { scalarText } from '../../blocks/values/loose-values.ts';
import { isPlainObject, trimmed } from '../../json.ts';
import { isRequest } from '../../records/is-request.ts';
import type { Task } from '../../records/task.ts';

export interface CardOption {
  value: string;
  label: string;
}

/** How a card is answered; "open" means that its ask must be opened, "retry" that an agent has given the work up. */
type CardAnswerKind = { kind: 'ready' | 'retry' | 'accept' | 'open' } | { kind: 'choice'; options: CardOption[] };

/** One question to the person, with all the work that waits on its answer. */
export type WaitingCard = CardAnswerKind & {
  /** "ask:" and the ask's id, or "q:" and the question's key. */
  key: string;
  question: string;
  context: string;
  askId?: string;
  /** Oldest wait first. */
  waiting: string[];
  /** The ask, then `waiting`. */
  taskIds: string[];
  /** Who asked or waits, in the order in which they began. */
  from: string[];
  since: number;
  /** The person has put the card off. */
  later: boolean;
  /** The earliest follow-up. */
  until?: number;
};

export const maxCardTasks = 1000;
const maxCardOptions = 3;

export function cardAnswerKind(ask: Task | undefined): CardAnswerKind {
  const { type, multi, options: written } = ask?.widget ?? {};
  if (!ask || type === 'confirm') return { kind: 'ready' };
  if (type === 'approve' || type === 'review') return { kind: 'accept' };
  const options = type === 'choice' && multi !== true ? choiceOptions(written) : [];
  const fits = options.length <= maxCardOptions || isRequest(ask);
  return options.length > 0 && fits ? { kind: 'choice', options } : { kind: 'open' };
}

/** A widget that the person made holds plain texts where an agent's holds objects. */
export function choiceOptions(options: unknown): CardOption[] {
  return (Array.isArray(options) ? options : []).flatMap((option) => {
    const { value, label } = isPlainObject(option) ? option : { value: option, label: option };
    const picked = scalarText(value ?? label);
    return picked ? { value: picked, label: trimmed(label) || picked } : [];
  });
}
