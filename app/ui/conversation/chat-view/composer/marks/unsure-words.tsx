import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { UncertainMark } from '../../../../../../common/dictation/marks.ts';
import { listen, together } from '../../../../controls/listen.ts';
import { uncertainAt } from '../../../../data/dictation/insert-dictation.ts';
import { draftOf } from '../../../../data/drafts/drafts.ts';
import { MarkMenu } from './mark-menu.tsx';
import { markedParts } from './marked-parts.ts';
import './unsure-words.css';

interface UnsureWordsProps {
  chatId: string;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** Behind the field, a ground under the words that speech recognition was not sure of. A click into one offers others. */
export function UnsureWords({ chatId, field }: UnsureWordsProps) {
  const layer = useRef<HTMLDivElement>(null);
  const { text, marks } = draftOf(chatId);
  const [open, setOpen] = useState<UncertainMark>();
  const index = marks?.uncertain?.findIndex(({ start, end }) => start === open?.start && end === open.end) ?? -1;

  useLayoutEffect(() => follow(layer.current, field.current), [text]);
  useEffect(() => {
    const { current: input } = field;
    if (!input) return undefined;
    const close = () => setOpen(undefined);
    return together(
      listen(input, 'scroll', () => follow(layer.current, input)),
      listen(input, 'click', () => {
        const uncertain = draftOf(chatId).marks;
        const { selectionStart, selectionEnd } = input;
        const at = selectionStart === selectionEnd ? uncertainAt(uncertain, selectionStart) : -1;
        setOpen(uncertain?.uncertain?.[at]);
      }),
      listen(input, 'keydown', close),
      listen(input, 'input', close),
    );
  }, [chatId]);

  return (
    <>
      <div class="unsure-words" ref={layer} aria-hidden>
        {markedParts(text, marks?.uncertain).map((part, at) =>
          part.mark === undefined ? part.text : <mark key={at} data-mark={part.mark} children={part.text} />,
        )}
      </div>
      {index >= 0 && (
        <MarkMenu
          key={`${open?.start}-${open?.end}`}
          chatId={chatId}
          field={field}
          index={index}
          anchor={layer.current?.querySelector<HTMLElement>(`[data-mark="${index}"]`) ?? null}
          onClose={() => setOpen(undefined)}
        />
      )}
    </>
  );
}

/** The field's scroll bar takes room from its text. */
function follow(layer: HTMLElement | null, field: HTMLElement | null): void {
  if (!layer || !field) return;
  layer.style.width = `${field.clientWidth}px`;
  layer.scrollTop = field.scrollTop;
}
