import { isPlainObject } from '../../../common/json.ts';
import { isAvatarColor, isImageAvatar } from '../../../common/org/avatars.ts';
import type { Avatar } from '../../../common/records/agent.ts';
import { checkBoundedText, rejectField } from './field-checks.ts';

const avatarKinds = ['initials', 'emoji', 'image'] as const;

function rejectAvatar(message = 'Choose a valid avatar.'): never {
  return rejectField(message, 'avatar');
}

export function readAvatar(input: unknown): Avatar {
  if (!isPlainObject(input)) rejectAvatar();
  const kind = avatarKinds.find((known) => known === input.kind) ?? rejectAvatar();
  const value = checkBoundedText(input.value, 'avatar', 80) || rejectAvatar();
  const { color } = input;
  if (color === undefined) return { kind, value };
  return isAvatarColor(color) ? { kind, value, color } : rejectAvatar('Choose a valid avatar color.');
}

export function checkAvatarValue(avatar: Avatar): Avatar {
  if (avatar.kind === 'image') {
    return isImageAvatar(avatar) ? avatar : rejectAvatar('Choose an uploaded image for the avatar.');
  }
  const value = avatar.value.trim();
  if (/^\S{1,16}$/.test(value)) return { ...avatar, value };
  return rejectAvatar(
    avatar.kind === 'emoji' ? 'Choose one emoji for the avatar.' : 'Use one or two letters for the avatar.',
  );
}
