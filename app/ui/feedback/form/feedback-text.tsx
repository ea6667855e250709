import { useLayoutEffect, useRef } from 'preact/hooks';
import { useAutosize } from '../../controls/hooks/use-autosize.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { changeFeedback } from '../report/feedback-draft.ts';

interface FeedbackTextProps {
  text: string;
  disabled: boolean;
  onSend(): void;
}

export function FeedbackText({ text, disabled, onSend }: FeedbackTextProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  useAutosize(field, [text]);
  useLayoutEffect(() => field.current?.setSelectionRange(text.length, text.length), []);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    onSend();
  }

  return (
    <textarea
      ref={field}
      class="input"
      rows={1}
      autofocus={!compactLayout.value}
      aria-label="Your feedback"
      placeholder="What happened, or what would you like?"
      disabled={disabled}
      value={text}
      onInput={(event) => changeFeedback({ text: event.currentTarget.value })}
      onKeyDown={onKeyDown}
    />
  );
}
