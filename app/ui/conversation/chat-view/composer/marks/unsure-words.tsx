import type { RefObject } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { UncertainMark } from '../../../../../../common/dictation/marks.ts';
import { IconButton } from '../../../../controls/button.tsx';
import { Popover } from '../../../../controls/layers/popover.tsx';
import { listen, together } from '../../../../controls/listen.ts';
import { replaceUncertain, uncertainAt } from '../../../../data/dictation/insert-dictation.ts';
import { typeText } from '../../../../data/dictation/type-text.ts';
import { draftOf, updateDraft } from '../../../../data/drafts/drafts.ts';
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
  useLayoutEffect(() => {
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

interface MarkMenuProps {
  chatId: string;
  field: RefObject<HTMLTextAreaElement | null>;
  /** Which of the draft's unsure places it is for. */
  index: number;
  anchor: HTMLElement | null;
  onClose(): void;
}

/** What else could have been said at one place. */
function MarkMenu({ chatId, field, index, anchor, onClose }: MarkMenuProps) {
  const [own, setOwn] = useState('');
  const alternatives = draftOf(chatId).marks?.uncertain?.[index]?.alts ?? [];

  function put(word: string, typed = false): void {
    const replaced = word && replaceUncertain(draftOf(chatId), index, word, typed);
    onClose();
    if (!replaced) return;
    const { text, marks, caret } = replaced;
    if (field.current) typeText(field.current, text, { start: caret, end: caret });
    updateDraft(chatId, { text, marks });
  }

  return (
    <Popover
      open
      class="menu word-menu"
      label="Other words for this place"
      placement="top-start"
      anchor={anchor}
      returnFocusTo={field.current}
      onClose={onClose}
    >
      {alternatives
        .toSorted((a, b) => b.pct - a.pct)
        .map(({ t, pct }) => (
          <button
            key={t}
            type="button"
            class="menu-item"
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => put(t)}
          >
            <span class="grow">{t}</span>
            <small>{Math.round(pct)}%</small>
          </button>
        ))}
      <form
        onSubmit={(event) => {
          event.preventDefault();
          put(own.trim(), true);
        }}
      >
        <input
          class="input"
          aria-label="Your word"
          placeholder="Your word"
          value={own}
          onInput={(event) => setOwn(event.currentTarget.value)}
        />
        <IconButton type="submit" icon="arrow-right" iconSize={16} label="Apply" disabled={!own.trim()} />
      </form>
    </Popover>
  );
}
