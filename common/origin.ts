import { dropUndefined } from './columns.ts';
import { asObject, isPlainObject, trimmed } from './json.ts';

/** Where a piece of work came from. */
export interface Origin {
  source: string;
  label: string;
  /** The mail messages that started the work. */
  mailProvenance?: MailPart;
  /** The mail messages the work may act on. */
  mailScope?: MailPart;
}

interface MailPart {
  appId: string;
  generation?: string;
  messageIds: string[];
}

export const origins = {
  todoList: { source: 'todo-list', label: 'To-do area' },
  intake: { source: 'intake', label: 'Quick task' },
  phone: { source: 'phone', label: 'Phone bubble' },
  float: { source: 'float', label: 'Float bar' },
  news: { source: 'news', label: 'Task news' },
  approvals: { source: 'approvals', label: 'Approval to review' },
  system: { source: 'system', label: 'System' },
  face: { source: 'system', label: 'Face and voice' },
  checkIn: { source: 'check-in', label: 'Check-in' },
  quiet: { source: 'quiet', label: 'Quiet lines' },
} as const satisfies Record<string, Origin>;

const maxLabel = 120;

export function appSource(appId: string): string {
  return `app:${appId}`;
}

/** Mail alone begins work in an app's name. */
export function isMailSource(source: string): boolean {
  return source.startsWith(appSource(''));
}

export function scheduleSource(scheduleId: string): string {
  return `schedule:${scheduleId}`;
}

/** The schedule whose reminder began the work. */
export function originScheduleId(origin: Pick<Origin, 'source'> | undefined): string | undefined {
  return /^schedule:(.+)$/s.exec(origin?.source ?? '')?.[1];
}

export function chatOrigin(chatId: string, title?: string): Origin {
  const name = title?.trim();
  return { source: `chat:${chatId}`, label: name ? `Chat "${name}"`.slice(0, maxLabel) : 'Chat' };
}

export function originChatId(origin: Pick<Origin, 'source'> | undefined): string | undefined {
  return /^chat:(.+)$/s.exec(origin?.source ?? '')?.[1];
}

export function normalizeOrigin(value: unknown): Origin | undefined {
  if (!isPlainObject(value)) return undefined;
  const source = trimmed(value.source);
  if (!source) return undefined;
  return dropUndefined({
    source,
    label: trimmed(value.label).slice(0, maxLabel) || source,
    mailProvenance: normalizeMailPart(value.mailProvenance, source),
    mailScope: normalizeMailPart(value.mailScope, source),
  });
}

/** Part of a wake's coalescing key, so that work on different mail is never merged. */
export function mailOriginKey(origin: Origin | undefined): string {
  if (!origin?.mailProvenance && !origin?.mailScope) return '';
  return JSON.stringify([origin.source, origin.mailProvenance ?? null, origin.mailScope ?? null]);
}

/** A part whose ids cannot be trusted stays, with no ids: it then permits nothing. */
function normalizeMailPart(given: unknown, source: string): MailPart | undefined {
  if (!given) return undefined;
  const part = asObject(given);
  const appId = typeof part.appId === 'string' ? part.appId : '';
  const { generation, messageIds: ids } = part;
  const trusted = source === appSource(appId) && Array.isArray(ids) && ids.length <= 50 && ids.every(isMailId);
  return dropUndefined({
    appId,
    generation: typeof generation === 'string' && /^[0-9a-f-]{36}$/.test(generation) ? generation : undefined,
    messageIds: trusted ? [...new Set(ids)].sort() : [],
  });
}

function isMailId(id: unknown): id is string {
  return typeof id === 'string' && /^INBOX\/[1-9]\d{0,9}\/[1-9]\d{0,9}$/.test(id);
}
