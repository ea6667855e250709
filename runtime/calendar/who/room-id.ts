const prefix = 'room:';
const maxSlug = 60;

/** Calendars hold it, so it never changes. "Meeting Room 2" and "room:meeting-room-2" are both "room:meeting-room-2"; nothing without a letter or digit. */
export function roomIdOf(name: string): string | undefined {
  const slug = name
    .trim()
    .replace(/^room:/i, '')
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, maxSlug);
  return slug ? prefix + slug : undefined;
}

export function isRoomId(id: string): boolean {
  return /^room:[a-z0-9-]{1,60}$/.test(id);
}
