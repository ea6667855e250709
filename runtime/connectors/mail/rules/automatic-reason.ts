import { firstHeader, type HeaderMap } from '../mime/split-headers.ts';

/** The headers that `automaticReason` reads. */
export const automaticHeaders =
  'AUTO-SUBMITTED X-AUTOREPLY X-AUTORESPOND PRECEDENCE LIST-ID LIST-UNSUBSCRIBE RETURN-PATH';

const noReply =
  /^(mailer-daemon|postmaster|noreply|no-reply|donotreply|do-notreply|donot-reply|do-not-reply)([+._-]|$)/;

/** Why a mail counts as written by a machine, so that nobody answers it. */
export function automaticReason(headers: HeaderMap, sender = ''): string | undefined {
  const value = (name: string) => firstHeader(headers, name)?.trim().toLowerCase();
  const has = (...names: string[]) => names.some((name) => headers.has(name));
  const submitted = value('auto-submitted')?.split(';')[0]?.trim();
  const precedence = value('precedence') ?? '';
  if (submitted !== undefined && submitted !== 'no') return 'auto-reply';
  if (has('x-autoreply', 'x-autorespond') || precedence === 'auto_reply') return 'auto-reply';
  if (['bulk', 'list', 'junk'].includes(precedence)) return 'bulk mail';
  if (has('list-id', 'list-unsubscribe')) return 'newsletter or mailing list';
  if (value('return-path')?.replace(/\s/g, '') === '<>') return 'delivery report';
  return noReply.test(sender.trim().toLowerCase().split('@')[0] ?? '') ? 'no-reply sender' : undefined;
}
