import { foldText } from '../../../common/text/fold-text.ts';

const prefix = 'room:';
const maxSlug = 60;

/** "Meeting Room 2" and "room:meeting-room-2" are both "room:meeting-room-2"; nothing without a letter or digit. */
export function roomIdOf(name: string): string | undefined {
  const slug = foldText(name.trim().replace(/^room:/i, ''))
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, maxSlug);
  return slug ? prefix + slug : undefined;
}

export function isRoomId(id: string): boolean {
  return /^room:[a-z0-9-]{1,60}$/.test(id);
}
