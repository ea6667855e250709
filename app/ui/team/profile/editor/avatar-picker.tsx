import './avatar-picker.css';
import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { avatarColorCount, avatarColorIndex, nameInitials } from '../../../../../common/org/avatars.ts';
import { type ShownInitials, spreadAvatars } from '../../../../../common/org/spread-avatars.ts';
import type { Agent, Avatar as AvatarValue } from '../../../../../common/records/agent.ts';
import { oneLine } from '../../../../../common/text/cut-text.ts';
import { Avatar } from '../../../controls/avatars/avatar.tsx';
import { Button } from '../../../controls/button.tsx';
import { chooseByArrow } from '../../../controls/choices/arrow-choice.ts';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { pickFiles } from '../../../controls/pick-files.ts';
import { uploadFile } from '../../../data/files/upload-file.ts';
import { activeAgentList } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { emojiMax, firstEmoji } from './first-emoji.ts';
import { squareAvatarPng } from './square-avatar-png.ts';

const avatarKinds = [
  { value: 'initials', label: 'Initials' },
  { value: 'emoji', label: 'Emoji' },
  { value: 'image', label: 'Image' },
] as const;

const avatarEmojis = ['🤖', '🧠', '💼', '📊', '🎬', '✍️', '🔎', '🎨', '📣', '🛠️', '📅', '💡'];

interface AvatarPickerProps {
  agent: Agent;
  /** As the form has it. */
  name: string;
  value: AvatarValue;
  onChange(value: AvatarValue): void;
}

export function AvatarPicker({ agent, name, value, onChange }: AvatarPickerProps) {
  // The value stays of its old kind until there is an emoji or an image to show.
  const [kind, setKind] = useState(value.kind);
  const picked = useRef<Partial<Record<AvatarValue['kind'], string>>>({});
  const [uploading, upload] = useBusyAction();
  const [asking, ask] = useBusyAction();
  const who = oneLine(name) || 'The agent';
  const initials = value.kind === 'initials' ? previewInitials(agent, oneLine(name) || agent.name, value) : undefined;
  const color = initials?.color ?? value.color ?? avatarColorIndex(agent.id);
  picked.current[value.kind] = value.value;

  function pick(next: AvatarValue['kind'], text: string): void {
    setKind(next);
    onChange(next === 'image' ? { kind: next, value: text } : { kind: next, value: text, color });
  }

  function chooseKind(next: AvatarValue['kind']): void {
    const text = next === 'initials' ? nameInitials(name) : picked.current[next];
    if (text && next !== value.kind) pick(next, text);
    else setKind(next);
  }

  async function chooseImage(): Promise<void> {
    const [file] = await pickFiles({ accept: 'image/*' });
    if (!file) return;
    const stored = await upload(
      async () => uploadFile(await squareAvatarPng(file), 'avatar.png'),
      'Could not use this image',
    );
    if (stored) pick('image', stored.id);
  }

  async function askForPortrait(): Promise<void> {
    const asked = await ask(() => rpc.call('agents.newPortrait', { id: agent.id }), 'Could not ask for a portrait');
    if (asked) showToast({ title: `${who} is making a new portrait`, tone: 'info' });
  }

  return (
    <div class="avatar-picker">
      <Avatar
        size={56}
        title="Avatar preview"
        name={name || '?'}
        avatar={initials ? { ...value, value: initials.text, color } : value}
      />
      <div class="choices">
        <Segmented label="Avatar type" value={kind} options={avatarKinds} onChange={chooseKind} />
        {kind === 'image' ? (
          <Button icon="image" busy={uploading} onClick={chooseImage}>
            {picked.current.image ? 'Choose another image' : 'Upload image'}
          </Button>
        ) : (
          <ColorRow
            color={value.kind === 'image' ? undefined : color}
            disabled={kind !== value.kind}
            onPick={(chosen) => onChange({ ...value, color: chosen })}
          />
        )}
        {kind === 'emoji' && (
          <EmojiRow emoji={value.kind === 'emoji' ? value.value : ''} onPick={(emoji) => pick('emoji', emoji)} />
        )}
        <div class="line wrap">
          <Button icon="sparkle" busy={asking} onClick={askForPortrait}>
            Make a new portrait
          </Button>
          <small>{who} draws it itself, in the team's style.</small>
        </div>
      </div>
    </div>
  );
}

/** The letters and the colour that the agent would get among the others. */
function previewInitials({ id, createdAt }: Agent, name: string, value: AvatarValue): ShownInitials | undefined {
  const others = activeAgentList.value.filter((other) => other.id !== id);
  return spreadAvatars([...others, { id, name, createdAt, avatar: { ...value, value: nameInitials(name) } }]).get(id);
}

function ColorRow({ color, disabled, onPick }: { color?: number; disabled: boolean; onPick(color: number): void }) {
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

function EmojiRow({ emoji, onPick }: { emoji: string; onPick(emoji: string): void }) {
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
