import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { avatarColorCount } from '../../../../../common/org/avatars.ts';
import { chooseByArrow } from '../../../controls/choices/arrow-choice.ts';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { emojiMax, firstEmoji } from './first-emoji.ts';

const avatarEmojis = ['🤖', '🧠', '💼', '📊', '🎬', '✍️', '🔎', '🎨', '📣', '🛠️', '📅', '💡'];

export function ColorRow({
  color,
  disabled,
  onPick,
}: {
  color?: number;
  disabled: boolean;
  onPick(color: number): void;
}) {
  return (
    <div class="swatches" role="radiogroup" aria-label="Avatar color" onKeyDown={chooseByArrow}>
      {Array.from({ length: avatarColorCount }, (_, index) => (
        <Swatch
          key={index}
          label={`Color ${index + 1}`}
          checked={index === color}
          stop={index === (color ?? 0)}
          disabled={disabled}
          onPick={() => onPick(index)}
        >
          <span class="color" style={{ background: `var(--a${index + 1})`, color: `var(--a${index + 1}-text)` }} />
        </Swatch>
      ))}
    </div>
  );
}

export function EmojiRow({ emoji, onPick }: { emoji: string; onPick(emoji: string): void }) {
  const [other, setOther] = useState('');
  const stop = avatarEmojis.includes(emoji) ? emoji : avatarEmojis[0];

  function type(text: string): void {
    setOther(text);
    const typed = firstEmoji(text);
    if (typed) onPick(typed);
  }

  return (
    <>
      <div class="swatches" role="radiogroup" aria-label="Emoji" onKeyDown={chooseByArrow}>
        {avatarEmojis.map((one) => (
          <Swatch key={one} checked={one === emoji} stop={one === stop} onPick={() => onPick(one)}>
            {one}
          </Swatch>
        ))}
      </div>
      <TextInput aria-label="Other emoji" placeholder="Other emoji" maxChars={emojiMax} value={other} onChange={type} />
    </>
  );
}

interface SwatchProps {
  label?: string;
  checked: boolean;
  /** The one that Tab reaches. */
  stop: boolean;
  disabled?: boolean;
  onPick(): void;
  children: ComponentChildren;
}

function Swatch({ label, checked, stop, disabled, onPick, children }: SwatchProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: an input cannot hold its own picture.
    <button
      type="button"
      role="radio"
      aria-label={label}
      aria-checked={checked}
      tabIndex={stop ? 0 : -1}
      disabled={disabled}
      onClick={onPick}
    >
      {children}
    </button>
  );
}
