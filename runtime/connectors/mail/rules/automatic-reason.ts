import { isMicrosoftMail, mailServiceAt } from '../../../../common/connectors/mail-services.ts';
import { parseParams } from '../mime/header-params.ts';
import { firstHeader, type HeaderMap } from '../mime/split-headers.ts';

/** The headers that `automaticReason` reads. */
export const automaticHeaders =
  'AUTO-SUBMITTED X-AUTOREPLY X-AUTORESPOND PRECEDENCE LIST-ID LIST-UNSUBSCRIBE RETURN-PATH CONTENT-TYPE X-FAILED-RECIPIENTS';

const noReply =
  /^(mailer-daemon|postmaster|noreply|no-reply|donotreply|do-notreply|donot-reply|do-not-reply)([+._-]|$)/;

/** Why a mail to the address `own` counts as written by a machine, so that nobody answers it. */
export function automaticReason(headers: HeaderMap, sender = '', own = ''): string | undefined {
  const value = (name: string) => firstHeader(headers, name)?.trim().toLowerCase();
  const has = (...names: string[]) => names.some((name) => headers.has(name));
  if (isDeliveryReport(headers, sender)) return 'delivery report';
  const submitted = value('auto-submitted')?.split(';')[0]?.trim();
  const precedence = value('precedence') ?? '';
  if (submitted !== undefined && submitted !== 'no') return 'auto-reply';
  if (has('x-autoreply', 'x-autorespond') || precedence === 'auto_reply') return 'auto-reply';
  const isForGroup = isOwnGroup(value('list-id'), own);
  if (['bulk', 'junk'].includes(precedence) || (precedence === 'list' && !isForGroup)) return 'bulk mail';
  if (has('list-id', 'list-unsubscribe') && !isForGroup) return 'newsletter or mailing list';
  if (isFromNobody(headers)) return 'delivery report';
  return noReply.test(sender.trim().toLowerCase().split('@')[0] ?? '') ? 'no-reply sender' : undefined;
}

/** A mail server's own word on a letter that was sent from here: it may not have arrived. */
export function isDeliveryReport(headers: HeaderMap, sender = ''): boolean {
  const { value, params } = parseParams(firstHeader(headers, 'content-type'));
  const isReport = value === 'multipart/report' && params.get('report-type')?.toLowerCase() === 'delivery-status';
  const isFromServer = /^(mailer-daemon|postmaster)@/i.test(sender.trim());
  return isReport || headers.has('x-failed-recipients') || (isFromServer && isFromNobody(headers));
}

function isFromNobody(headers: HeaderMap): boolean {
  return firstHeader(headers, 'return-path')?.replace(/\s/g, '') === '<>';
}

/** An address such as info@ that leads to several people of a company is a mailing list, and its mail is for them. */
function isOwnGroup(listId = '', own: string): boolean {
  const domain = own.slice(own.lastIndexOf('@') + 1).toLowerCase();
  const [, list = ''] = /<([^<>]*)>$/.exec(listId) ?? [];
  // The people who have their mail at a service have nothing else in common.
  const isService = isMicrosoftMail(domain) || mailServiceAt(domain) !== undefined;
  return domain !== '' && !isService && list.endsWith(`.${domain}`);
}
