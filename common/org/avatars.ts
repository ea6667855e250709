import { isFileId } from '../ids.ts';
import type { Agent, Avatar } from '../records/agent.ts';
import { fnvHash } from '../text/fnv.ts';

export const avatarColorCount = 6;

export function isAvatarColor(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < avatarColorCount;
}

export function nameInitials(name: string): string {
  const words = name.split(/[\s_-]+/).filter(Boolean);
  const letters = words.slice(0, 2).map(([first]) => first);
  return letters.join('').toLocaleUpperCase() || '?';
}

/** An id has the same colour on every device. */
export function avatarColorIndex(id: string): number {
  return fnvHash(id) % avatarColorCount;
}

export function initialsAvatar(id: string, name: string): Avatar {
  return { kind: 'initials', value: nameInitials(name), color: avatarColorIndex(id) };
}

/** Initials follow a new name and keep their colour; an emoji or a picture stays. */
export function avatarAfterRename({ id, avatar }: Pick<Agent, 'id' | 'avatar'>, name: string): Avatar {
  if (avatar.kind !== 'initials') return avatar;
  return { kind: 'initials', value: nameInitials(name), color: avatar.color ?? avatarColorIndex(id) };
}

export function isImageAvatar({ kind, value }: Avatar): boolean {
  return kind === 'image' && isFileId(value);
}

export function sameAvatar(a: Avatar, b: Avatar): boolean {
  return a.kind === b.kind && a.value === b.value && a.color === b.color;
}
