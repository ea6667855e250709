import { isPublicMailDomain } from '../discovery/mail-presets.ts';
import { firstHeader, type HeaderMap } from '../mime/split-headers.ts';

/** The headers that `automaticReason` reads. */
export const automaticHeaders =
  'AUTO-SUBMITTED X-AUTOREPLY X-AUTORESPOND PRECEDENCE LIST-ID LIST-UNSUBSCRIBE RETURN-PATH';

const noReply =
  /^(mailer-daemon|postmaster|noreply|no-reply|donotreply|do-notreply|donot-reply|do-not-reply)([+._-]|$)/;

/** Why a mail to the address `own` counts as written by a machine, so that nobody answers it. */
export function automaticReason(headers: HeaderMap, sender = '', own = ''): string | undefined {
  const value = (name: string) => firstHeader(headers, name)?.trim().toLowerCase();
  const has = (...names: string[]) => names.some((name) => headers.has(name));
  const submitted = value('auto-submitted')?.split(';')[0]?.trim();
  const precedence = value('precedence') ?? '';
  if (submitted !== undefined && submitted !== 'no') return 'auto-reply';
  if (has('x-autoreply', 'x-autorespond') || precedence === 'auto_reply') return 'auto-reply';
  const isForGroup = isOwnGroup(value('list-id'), own);
  if (['bulk', 'junk'].includes(precedence) || (precedence === 'list' && !isForGroup)) return 'bulk mail';
  if (has('list-id', 'list-unsubscribe') && !isForGroup) return 'newsletter or mailing list';
  if (value('return-path')?.replace(/\s/g, '') === '<>') return 'delivery report';
  return noReply.test(sender.trim().toLowerCase().split('@')[0] ?? '') ? 'no-reply sender' : undefined;
}

/** An address such as info@ that leads to several people of a company is a mailing list, and its mail is for them. */
function isOwnGroup(listId = '', own: string): boolean {
  const domain = own.slice(own.lastIndexOf('@') + 1).toLowerCase();
  const [, list = ''] = /<([^<>]*)>$/.exec(listId) ?? [];
  return domain !== '' && !isPublicMailDomain(domain) && list.endsWith(`.${domain}`);
}
