import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { asksForTodo } from '../../../../../common/blocks/ask-rules.ts';
import { askedWords } from '../../../../../common/blocks/asked-words.ts';
import type { AskBlock } from '../../../../../common/blocks/block.ts';
import { isOthersWords } from '../../../../../common/dictation/others-words.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { Button } from '../../../controls/button.tsx';
import { pastedWords } from '../../../controls/hooks/pasted-words.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { Icon } from '../../../controls/icon.tsx';
import { Card } from '../../../controls/layout/card.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { runTimeLabel } from '../../../controls/time-texts.ts';
import { clearWidgetDrafts, readWidgetDraft, writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { unsentRecordings } from '../../../voice/voice-state.ts';
import { noteTyped } from '../../outbox/typed-answers.ts';
import {
  answerSummary,
  isAnswered,
  mayAnswer,
  sendAnswer,
  snoozeAnswer,
  useAnsweredSummary,
  useDraftKey,
} from './answers.ts';
import { ApproveWidget } from './approve-widget.tsx';
import { ChecklistWidget } from './checklist-widget.tsx';
import { ChoiceWidget } from './choice-widget.tsx';
import { ConfirmWidget } from './confirm-widget.tsx';
import { FormWidget } from './form-widget.tsx';
import type { MemberAsk } from './member-ask.ts';
import { type AnswerTarget, answerKey, markAnswered, markAnsweredOnce } from './receipts.ts';
import { RecordChooser } from './record-chooser.tsx';
import { ReviewWidget } from './review-widget.tsx';
import { TimerWidget } from './timer-widget.tsx';
import { UploadWidget } from './upload-widget.tsx';
import type { WidgetProps } from './widget.ts';
import './ask-frame.css';

interface AskFrameProps {
  block: AskBlock;
  target: AnswerTarget;
  /** An answer given while the message is still written is sent when it has ended. */
  streaming?: boolean;
  authorId?: string;
  /** Nobody waits for the answer any more. */
  hasEnded?: boolean;
  /** The name of somebody else, whom it is for. */
  asksOther?: string;
  /** They have said nothing since. */
  isAwaited?: boolean;
  onAnswered?(summary: string): void;
  said?: MemberAsk['said'];
  reply?: MemberAsk['reply'];
}

/** Drafts that became an answer on this page: its other views hear of that before the answer's own call ends. */
const sentHere = new Set<string>();

/** Holds the widget of an ask and sends its answer. Then the question stays, with the answer below it. */
export function AskFrame({
  block,
  target,
  streaming = false,
  authorId,
  hasEnded,
  asksOther,
  isAwaited,
  onAnswered,
  said,
  reply,
}: AskFrameProps) {
  const answered = useAnsweredSummary(target, !streaming) ?? said;
  const draftKey = useDraftKey(target);
  const latestDraftKey = useLatest(draftKey);
  // Somebody else's answer must not cut off the person who is speaking.
  const summary = unsentRecordings.value.has(draftKey) ? undefined : answered;
  const finalTarget = useFinalTarget(target, streaming);
  const [busy, run] = useBusyAction();
  const [whyShown, setWhyShown] = useState(false);
  const [typed, setTyped] = useState<boolean>();
  const answeredHere = useRef(false);
  const receipt = useRef<HTMLParagraphElement>(null);

  const isOpen = !streaming && summary === undefined;
  useEffect(() => {
    if (isOpen && typed !== undefined) void noteTyped(answerKey(target), target, typed);
  }, [isOpen, typed]);

  // The pressed control is gone with its widget; the keyboard carries on from the receipt.
  useLayoutEffect(() => {
    if (answeredHere.current && document.activeElement === document.body)
      receipt.current?.focus({ preventScroll: true });
  }, [summary]);

  const latestTyped = useLatest(typed);
  function handBack(): void {
    if (!latestTyped.current || sentHere.has(latestDraftKey.current) || !isAnswered(target)) return;
    void import('./hand-back.ts').then((code) => code.handBack(latestDraftKey.current));
    setTyped(undefined);
  }
  useEffect(handBack, [summary]);
  useEffect(() => handBack, []);

  async function send(answer: JsonObject): Promise<true> {
    const to = await finalTarget();
    const draftKey = latestDraftKey.current;
    sentHere.add(draftKey);
    try {
      if (reply && to.kind === 'block') await reply(to.messageId, answer);
      else await sendAnswer(to, answer, block, readWidgetDraft(`${draftKey}.pasted`) === true);
    } catch (error) {
      sentHere.delete(draftKey);
      throw error;
    }
    const words = answerSummary(block, answer);
    clearWidgetDrafts(latestDraftKey.current);
    setTyped(undefined);
    answeredHere.current = true;
    if (block.type === 'timer' && block.repeat) markAnsweredOnce(to, words);
    // A to-do tells by its own state that it was answered, and may be opened again.
    else if (to.kind === 'block') markAnswered(to, words);
    onAnswered?.(words);
    return true;
  }

  async function putOff(until: number): Promise<true> {
    await snoozeAnswer(await finalTarget(), until);
    showToast({ title: `Snoozed until ${runTimeLabel(until)}` }, 3000);
    return true;
  }

  if (summary !== undefined) {
    const asked = askedWords(block);
    return (
      <div class="ask-answered">
        {asked && <InlineMarkdown text={asked} />}
        <p ref={receipt} class="ask-receipt" role="status" tabIndex={-1}>
          <Icon name="check-circle" size={16} />
          {summary}
        </p>
      </div>
    );
  }
  const barred = session.value !== null && !reply && !mayAnswer(target);
  const maySnooze = canCall('todos.snooze') && (target.kind === 'task' || asksForTodo(block));
  return (
    <section class="ask-frame" aria-label={block.title || block.type}>
      <Card>
        {(block.title || block.why) && (
          <header class="line">
            <small class="grow">{block.title}</small>
            {block.why && (
              <Button
                variant="ghost"
                icon="info"
                title="Why"
                aria-expanded={whyShown}
                onClick={() => setWhyShown(!whyShown)}
              >
                Why
              </Button>
            )}
          </header>
        )}
        {whyShown && <p class="muted">{block.why}</p>}
        <fieldset
          disabled={hasEnded || barred || asksOther !== undefined}
          {...pastedWords((words) => isOthersWords(words) && writeWidgetDraft(`${draftKey}.pasted`, true))}
        >
          <AskWidget
            block={block}
            draftKey={draftKey}
            noteTyped={(is) => {
              if (is) sentHere.delete(draftKey);
              setTyped(is);
            }}
            busy={busy}
            authorId={authorId}
            submit={async (answer) => (await run(() => send(answer), "Couldn't send the answer")) ?? false}
            snooze={
              maySnooze ? async (until) => (await run(() => putOff(until), "Couldn't snooze")) ?? false : undefined
            }
          />
        </fieldset>
        {asksOther && isAwaited && <small>{asksOther} is asked.</small>}
        {barred && !asksOther && !hasEnded && <small>To answer, reply to this message.</small>}
      </Card>
    </section>
  );
}

/** Gives the target once its message has its lasting id. */
function useFinalTarget(target: AnswerTarget, streaming: boolean): () => Promise<AnswerTarget> {
  const waiting = useRef<{ resolve(target: AnswerTarget): void; reject(error: Error): void }>(undefined);
  useEffect(() => {
    if (!streaming) waiting.current?.resolve(target);
  }, [streaming]);
  useEffect(() => () => waiting.current?.reject(new Error('The question changed before it was finished.')), []);
  return async () => (streaming ? new Promise((resolve, reject) => (waiting.current = { resolve, reject })) : target);
}

function AskWidget({ block, ...props }: WidgetProps<AskBlock['type']>) {
  switch (block.type) {
    case 'choice':
      return <ChoiceWidget block={block} {...props} />;
    case 'form':
      return <FormWidget block={block} {...props} />;
    case 'approve':
      return <ApproveWidget block={block} {...props} />;
    case 'checklist':
      return <ChecklistWidget block={block} {...props} />;
    case 'timer':
      return <TimerWidget block={block} {...props} />;
    case 'record':
      return <RecordChooser block={block} {...props} />;
    case 'upload':
      return <UploadWidget block={block} {...props} />;
    case 'confirm':
      return <ConfirmWidget block={block} {...props} />;
    case 'review':
      return <ReviewWidget block={block} {...props} />;
  }
}
