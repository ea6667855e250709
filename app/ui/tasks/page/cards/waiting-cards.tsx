import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { isOthersWords } from '../../../../../common/dictation/others-words.ts';
import type { Sent } from '../../../../../common/methods/methods.ts';
import { isRequest } from '../../../../../common/records/is-request.ts';
import { optionsOfRequest, requestPictures, requestText } from '../../../../../common/records/security-request.ts';
import { isOpenQuestion } from '../../../../../common/tasks/cards/card-texts.ts';
import type { WaitingCard } from '../../../../../common/tasks/cards/waiting-card.ts';
import { countOf, cutText } from '../../../../../common/text/cut-text.ts';
import { maxCardReply } from '../../../../../common/written-limits.ts';
import { Button } from '../../../controls/button.tsx';
import { TextAreaInput } from '../../../controls/fields/text-field.tsx';
import { pastedWords } from '../../../controls/hooks/pasted-words.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { Icon } from '../../../controls/icon.tsx';
import { runOrNotify, showToast, toastError } from '../../../controls/notices/toasts.ts';
import { handBack } from '../../../conversation/blocks/asks/hand-back.ts';
import { press } from '../../../conversation/outbox/press.ts';
import { waitingPresses } from '../../../conversation/outbox/stored-press.ts';
import { pressId } from '../../../conversation/outbox/waiting-presses.ts';
import { pageTimeZone } from '../../../data/calendar/calendar-window.ts';
import { clearWidgetDrafts, readWidgetDraft, writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';
import { putTasks, taskRecords } from '../../../data/tasks/task-store.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { errorDetails, failedWith } from '../../../foundation/link/rpc-error.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { waitingCards } from '../../board/task-board.ts';
import { openTask } from '../../open-task.ts';
import { RequestAnswers } from '../../requests/request-answers.tsx';
import { timePhrase } from '../../task-texts.ts';
import { useFirstFocus } from '../../use-first-focus.ts';
import { AskCard } from './ask-card.tsx';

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
      clearWidgetDrafts(replyDraftKey(entry.card.key));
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

type CardAnswer = Omit<Sent<'tasks.answerCard'>, 'ids'>;

interface CardProps extends Omit<HeldCard, 'index'> {
  onAnswer(answer: CardAnswer, receipt: string): Promise<void>;
}

function WaitingCardView({ card, receipt, notice, gone, onAnswer }: CardProps) {
  const { askId, waiting, later, until } = card;
  const [busy, run] = useBusyAction();
  const receiptLine = useRef<HTMLParagraphElement>(null);
  const followUp = later && until ? ` · Follow up on ${timePhrase(until, pageNow(), pageTimeZone.value)}` : '';

  // The pressed button is gone; the keyboard carries on from the receipt.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) receiptLine.current?.focus({ preventScroll: true });
  }, [receipt]);

  return (
    <AskCard
      from={card.from}
      question={card.question}
      context={card.context}
      since={card.since}
      openId={askId ?? waiting[0]}
      aboutId={(askId && taskRecords.get(askId)?.parentId) || waiting[0]}
      meta={` · ${countOf(waiting.length, 'task')}${followUp}`}
      notice={notice}
      resting={later && !receipt}
    >
      {receipt ? (
        <p ref={receiptLine} class="line receipt-line" role="status" tabIndex={-1}>
          <Icon name="check-circle" size={16} />
          {receipt}
        </p>
      ) : (
        !gone && <CardControls card={card} busy={busy} send={(answer, words) => run(() => onAnswer(answer, words))} />
      )}
    </AskCard>
  );
}

interface ControlsProps {
  card: WaitingCard;
  busy: boolean;
  send(answer: CardAnswer, receipt: string): unknown;
}

function CardControls({ card, busy, send }: ControlsProps) {
  const { kind, askId, key } = card;
  const [reply, changeReply] = useDraftState(replyDraftKey(key), readReply);
  const ask = askId ? taskRecords.get(askId) : undefined;
  useEffect(
    () => () => {
      if (!waitingCards.peek().some((one) => one.key === key)) handBack(replyDraftKey(key));
    },
    [],
  );
  const setReply = (text?: string) => changeReply(() => text);
  const pastedKey = `${replyDraftKey(key)}.pasted`;
  if (reply !== undefined)
    return (
      <div {...pastedWords((words) => isOthersWords(words) && writeWidgetDraft(pastedKey, true))}>
        <ReplyForm
          text={reply}
          busy={busy}
          send={(answer, words) => send({ ...answer, pasted: readWidgetDraft(pastedKey) === true || undefined }, words)}
          onChange={setReply}
        />
      </div>
    );
  if (ask && isRequest(ask))
    return (
      <RequestAnswers
        key={ask.id}
        text={requestText(ask)}
        pictures={requestPictures(ask)}
        options={optionsOfRequest(ask)}
        busy={busy}
        send={({ value, label }) => send({ choice: value }, label)}
      />
    );
  const words = kind === 'ready' && isOpenQuestion(card.question);
  return (
    <div class="line wrap">
      {answersOf(card).map(({ label, answer }, index) => (
        <Button
          key={label}
          variant={index === 0 ? 'primary' : 'secondary'}
          disabled={busy}
          onClick={() => send(answer, label)}
        >
          {label}
        </Button>
      ))}
      {kind === 'open' && (
        <Button variant="primary" disabled={!askId} onClick={() => askId && openTask(askId)}>
          Open
        </Button>
      )}
      {(kind === 'ready' || kind === 'retry' || kind === 'choice') && (
        <Button variant={words ? 'primary' : 'ghost'} disabled={busy} onClick={() => setReply('')}>
          Reply
        </Button>
      )}
      {!card.later && (
        <Button variant="ghost" disabled={busy} onClick={() => putOffCard(card)}>
          Later
        </Button>
      )}
    </div>
  );
}

interface ReplyProps extends Omit<ControlsProps, 'card'> {
  text: string;
  /** No text closes the form. */
  onChange(text?: string): void;
}

function ReplyForm({ text, busy, send, onChange }: ReplyProps) {
  const form = useFirstFocus<HTMLDivElement>();
  const reply = text.trim();
  return (
    <div class="stack" ref={form}>
      <TextAreaInput
        aria-label="Your answer"
        placeholder="Your answer"
        rows={2}
        maxChars={maxCardReply}
        value={text}
        onChange={onChange}
      />
      <div class="line">
        <Button
          variant="primary"
          busy={busy}
          disabled={!reply || text.length > maxCardReply}
          onClick={() => send({ reply }, cutText(reply, 160))}
        >
          Send
        </Button>
        <Button variant="ghost" onClick={() => onChange()}>
          Cancel
        </Button>
      </div>
    </div>
  );
}

function readReply(draft: unknown): string | undefined {
  return typeof draft === 'string' ? draft : undefined;
}

function answersOf(card: WaitingCard): { label: string; answer: CardAnswer }[] {
  switch (card.kind) {
    case 'choice':
      return card.options.map(({ value, label }) => ({ label, answer: { choice: value } }));
    case 'accept':
      return [
        { label: 'Accept', answer: {} },
        { label: 'Decline', answer: { decline: true } },
      ];
    case 'ready':
      return isOpenQuestion(card.question) ? [] : [{ label: 'Yes, ready', answer: {} }];
    case 'retry':
      return [{ label: 'Retry', answer: {} }];
    case 'open':
      return [];
  }
}

function putOffCard({ taskIds }: WaitingCard): Promise<void> {
  return runOrNotify(async () => {
    putTasks(await rpc.call('tasks.laterCard', { ids: taskIds }));
    showToast({ title: 'Later: tomorrow 09:00' }, 3000);
  }, 'Could not put it off');
}

/** A card that was answered here keeps its place for as long as the list is shown. */
interface HeldCard {
  card: WaitingCard;
  index: number;
  receipt?: string;
  notice?: string;
  /** Nothing waits on its answer any more. */
  gone?: boolean;
  sending?: boolean;
}

/** The same question may be asked again, and is another card then. */
function cardId({ key, since }: WaitingCard): string {
  return `${key}@${since}`;
}

/** A question that still waits keeps its view, and the reply typed into it, when the tasks behind it change. */
function viewKey({ card, receipt, gone }: Omit<HeldCard, 'index'>): string {
  return receipt || gone ? cardId(card) : card.key;
}

/** What is typed as a reply outlives the view. */
function replyDraftKey(cardKey: string): string {
  return `card.${cardKey}`;
}

function mergeHeldCards(live: readonly WaitingCard[], held: readonly HeldCard[]): Omit<HeldCard, 'index'>[] {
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
function answerFailure(error: unknown, { card, index }: HeldCard): HeldCard | undefined {
  if (!failedWith(error, 'conflict')) {
    toastError(error, 'Could not send the answer');
    return;
  }
  const current = errorDetails(error).card as WaitingCard | undefined;
  return current
    ? { card: current, index, notice: 'This question changed. Here is the current one.' }
    : { card, index, gone: true, notice: 'Nothing waits on this answer any more.' };
}
