import { useState } from 'preact/hooks';
import type { WaitingCard } from '../../../../../common/tasks/cards/waiting-card.ts';
import { Button } from '../../../controls/button.tsx';
import { press } from '../../../conversation/outbox/press.ts';
import { waitingPresses } from '../../../conversation/outbox/stored-press.ts';
import { pressId } from '../../../conversation/outbox/waiting-presses.ts';
import { writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';
import { putTasks } from '../../../data/tasks/task-store.ts';
import { waitingCards } from '../../board/task-board.ts';
import type { HeldCard } from './held-cards.ts';
import { answerFailure, cardId, mergeHeldCards, replyDraftKey, viewKey } from './held-cards.ts';
import type { CardAnswer } from './waiting-card-view.tsx';
import { WaitingCardView } from './waiting-card-view.tsx';

const foldedCount = 3;

/** Its answer waits for a link. */
function isAnswered({ taskIds: ids, since }: WaitingCard): boolean {
  const call = waitingPresses.get(pressId({ method: 'tasks.answerCard', params: { ids } }))?.call;
  return call?.method === 'tasks.answerCard' && call.params.since === since;
}

export function WaitingCards() {
  const [held, setHeld] = useState<HeldCard[]>([]);
  const [unfolded, setUnfolded] = useState(false);
  const cards = mergeHeldCards(
    waitingCards.value.filter((card) => !isAnswered(card)),
    held,
  );
  // Receipts take no place among the first three, or they would hide the questions that still wait.
  const waiting = cards.filter(({ receipt, gone }) => !receipt && !gone);
  const folded = new Set(waiting.slice(foldedCount));

  async function answer(entry: HeldCard, given: CardAnswer, receipt: string): Promise<void> {
    const hold = (next: HeldCard | undefined) =>
      setHeld((all) => {
        const replaced = [entry, next ?? entry].map(({ card }) => cardId(card));
        return [...all.filter(({ card }) => !replaced.includes(cardId(card))), ...(next ? [next] : [])];
      });
    hold({ ...entry, sending: true });
    try {
      const { taskIds: ids, question: title, since } = entry.card;
      putTasks((await press({ method: 'tasks.answerCard', params: { ids, ...given } }, { title, since })) ?? []);
      writeWidgetDraft(replyDraftKey(entry.card.key), undefined);
      hold({ ...entry, receipt });
    } catch (error) {
      hold(answerFailure(error, entry));
    }
  }

  if (cards.length === 0) return null;
  return (
    <section aria-label="Waiting on you">
      {cards.map(
        (shown, index) =>
          (unfolded || !folded.has(shown)) && (
            <WaitingCardView
              key={viewKey(shown)}
              {...shown}
              onAnswer={(given, receipt) => answer({ card: shown.card, index }, given, receipt)}
            />
          ),
      )}
      {folded.size > 0 && (
        <Button variant="ghost" aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)}>
          {unfolded ? 'Show less' : `See all ${cards.length}`}
        </Button>
      )}
    </section>
  );
}
