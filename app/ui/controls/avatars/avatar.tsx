import './avatar.css';
import { signal } from '@preact/signals';
import type { FunctionComponent } from 'preact';
import { avatarColorCount, nameInitials, sameAvatar } from '../../../../common/org/avatars.ts';
import { type ShownInitials, spreadAvatars } from '../../../../common/org/spread-avatars.ts';
import type { Avatar as AvatarValue } from '../../../../common/records/agent.ts';
import { storedFileUrl } from '../../data/files/stored-file-url.ts';
import { activeAgentList } from '../../data/organisation.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { steadyList } from '../../data/steady-list.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { classes } from '../classes.ts';

export interface AvatarLook {
  size?: number;
  working?: boolean;
  class?: string;
  title?: string;
  /** Makes the avatar a button; the row beneath it does not get the click. */
  onClick?(): void;
}

interface AvatarProps extends AvatarLook {
  name: string;
  avatar?: AvatarValue;
  /** What the colour follows from; the name when there is none. */
  seed?: string;
  agent?: boolean;
}

/** Shows a stored picture where it has no address of its own. */
export const linkedPicture = signal<FunctionComponent<{ id: string }> | null>(null);

export function Avatar(props: AvatarProps) {
  const { name, avatar, seed, size = 28, agent, class: extra, title, onClick } = props;
  // While the runtime is away, nobody knows who works.
  const working = props.working && rpc.isOpen;
  const Linked = linkedPicture.value;
  const lettered = !avatar || avatar.kind === 'initials';
  const look = lettered ? agentLooks.get(seed ?? '') : undefined;
  const label = title ?? (working ? `${name} is working` : name);
  const face = {
    class: classes('avatar', agent && 'agent', working && 'working', extra),
    style: { width: `${size}px`, height: `${size}px`, fontSize: `${Math.max(10, Math.round(size * 0.34))}px` },
    'data-color': look?.color ?? avatar?.color ?? avatarColor(seed ?? name),
    'aria-label': label,
    title: label,
  };
  const picture = (
    <span role="img" {...face}>
      {avatar?.kind === 'image' &&
        (Linked ? <Linked id={avatar.value} /> : <img src={storedFileUrl(avatar.value)} alt="" />)}
      {avatar?.kind === 'emoji' && <span class="emoji">{avatar.value}</span>}
      {lettered && (look?.text ?? (avatar?.value.slice(0, 2) || nameInitials(name)))}
    </span>
  );
  if (!onClick) return picture;

  function click(event: Event): void {
    event.stopPropagation();
    onClick?.();
  }
  return (
    <button type="button" class="avatar-button touch-target" onClick={click}>
      {picture}
    </button>
  );
}

export function avatarColor(seed: string): number {
  let hash = 0;
  for (let index = 0; index < seed.length; index++) hash = (hash * 31 + seed.charCodeAt(index)) | 0;
  return Math.abs(hash) % avatarColorCount;
}

/** The letters and colours that tell the agents apart. An avatar is drawn again only when its own change. */
const agentLooks = new SignalMap<ShownInitials>();

steadyList(
  () => activeAgentList.value,
  (a, b) => a.id === b.id && a.name === b.name && sameAvatar(a.avatar, b.avatar),
).subscribe((agents) => {
  const looks = spreadAvatars(agents);
  for (const [id, { text, color }] of looks) {
    const old = agentLooks.peek(id);
    if (old?.text === text && old.color === color) looks.set(id, old);
  }
  agentLooks.replace(looks);
});
