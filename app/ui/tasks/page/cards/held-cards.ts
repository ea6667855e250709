import type { WaitingCard } from '../../../../../common/tasks/cards/waiting-card.ts';
import { toastError } from '../../../controls/notices/toasts.ts';
import { errorDetails, failedWith } from '../../../foundation/link/rpc-error.ts';

/** A card that was answered here keeps its place for as long as the list is shown. */
export interface HeldCard {
  card: WaitingCard;
  index: number;
  receipt?: string;
  notice?: string;
  /** Nothing waits on its answer any more. */
  gone?: boolean;
  sending?: boolean;
}

/** The same question may be asked again, and is another card then. */
export function cardId({ key, since }: WaitingCard): string {
  return `${key}@${since}`;
}

/** A question that still waits keeps its view, and the reply typed into it, when the tasks behind it change. */
export function viewKey({ card, receipt, gone }: Omit<HeldCard, 'index'>): string {
  return receipt || gone ? cardId(card) : card.key;
}

/** What is typed as a reply outlives the view. */
export function replyDraftKey(cardKey: string): string {
  return `card.${cardKey}`;
}

export function mergeHeldCards(live: readonly WaitingCard[], held: readonly HeldCard[]): Omit<HeldCard, 'index'>[] {
  const liveCards = new Map(live.map((card) => [cardId(card), card]));
  const heldIds = new Set(held.map(({ card, sending }) => (sending ? card.key : cardId(card))));
  const shown: Omit<HeldCard, 'index'>[] = live
    .filter((card) => !heldIds.has(cardId(card)) && !heldIds.has(card.key))
    .map((card) => ({ card }));
  for (const entry of held.toSorted((a, b) => a.index - b.index)) {
    const card = entry.receipt || entry.gone || entry.sending ? entry.card : liveCards.get(cardId(entry.card));
    if (card) shown.splice(entry.index, 0, { ...entry, card });
  }
  return shown;
}

/** What is held after a refused answer; nothing after an ordinary failure, which is told. */
export function answerFailure(error: unknown, { card, index }: HeldCard): HeldCard | undefined {
  if (!failedWith(error, 'conflict')) {
    toastError(error, 'Could not send the answer');
    return;
  }
  const current = errorDetails(error).card as WaitingCard | undefined;
  return current
    ? { card: current, index, notice: 'This question changed. Here is the current one.' }
    : { card, index, gone: true, notice: 'Nothing waits on this answer any more.' };
}
