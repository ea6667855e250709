import type { RefObject } from 'preact';
import { useState } from 'preact/hooks';
import { IconButton } from '../../../../controls/button.tsx';
import { Popover } from '../../../../controls/layers/popover.tsx';
import { replaceUncertain } from '../../../../data/dictation/insert-dictation.ts';
import { typeText } from '../../../../data/dictation/type-text.ts';
import { draftOf, updateDraft } from '../../../../data/drafts/drafts.ts';

interface MarkMenuProps {
  chatId: string;
  field: RefObject<HTMLTextAreaElement | null>;
  /** Which of the draft's unsure places it is for. */
  index: number;
  anchor: HTMLElement | null;
  onClose(): void;
}

/** What else could have been said at one place. */
export function MarkMenu({ chatId, field, index, anchor, onClose }: MarkMenuProps) {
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
