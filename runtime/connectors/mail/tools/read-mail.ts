import { dropUndefined } from '../../../../common/columns.ts';
import { asNumber } from '../../../../common/json.ts';
import { listPortion, textFrom } from '../../../../common/portion.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { inTurns } from '../../../../machine/in-turns.ts';
import { whenText, wholeDaysText } from '../../../calendar/free/when-text.ts';
import { calendarOf, type IcsEvent } from '../../../calendar/ics/ics-event.ts';
import { eventLength } from '../../../calendar/ics/ics-occurrences.ts';
import { laterDate } from '../../../calendar/ics/ics-time.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { mailDateIso } from '../mime/display.ts';
import { openAttachments } from '../mime/parse-message.ts';
import type { MailAttachment } from '../mime/walk-parts.ts';
import { automaticReason } from '../rules/automatic-reason.ts';
import { requiredText } from '../rules/mail-params.ts';
import { peopleText, subjectText } from './header-text.ts';
import { loadMessage, loadWhole, withLaterParts } from './load-message.ts';
import { type MailTool, mailResult } from './mail-tool-context.ts';

const maxTextChars = 50 * 1024;
const maxAttachments = 100;
const maxEvents = 5;
const maxText = 200;

export const readMail: MailTool = async (context, args) => {
  const { message, letter, mail, isAnswered, truncated: isCut } = await loadMessage(context, requiredText(args, 'id'));
  const whole = isCut ? await withLaterParts(context, message, mail) : { ...mail, truncated: false, maybeMore: false };
  const { attachments, truncated, maybeMore } = whole;
  const offset = Math.max(0, asNumber(args.offset) ?? 0);
  const all = context.target.mask(whole.text);
  const text = textFrom(all, offset, maxTextChars);
  const isLast = all.length - offset <= maxTextChars;
  const automatic = automaticReason(mail.headers, mail.from[0]?.address, context.target.address);
  const [from, to, cc] = [mail.from, mail.to, mail.cc].map(peopleText);
  const appointments = await invitationLines(mail.calendar, context.target.zone());
  const date = mailDateIso(mail.date) ?? brief(mail.date ?? '', 100);
  const subject = subjectText(mail.subject);
  const lines = [
    `From: ${from}`,
    `To: ${to}`,
    ...(cc ? [`Cc: ${cc}`] : []),
    `Date: ${date || '?'}`,
    `Subject: ${subject}`,
    ...(isAnswered ? ['Answered already.'] : []),
    ...(automatic ? [automaticText(automatic)] : []),
    '',
    text,
    ...(isLast && truncated ? ['[… the message is longer than what can be read of it here]'] : []),
    ...(appointments.length > 0 ? ['', ...appointments] : []),
    ...(attachments.length > 0 || maybeMore ? ['', attachmentsText(attachments, maybeMore)] : []),
  ];
  const { folder, uidValidity, uid } = message;
  const record = {
    id: context.mailbox.idOf(folder.name, uidValidity, uid),
    from,
    to,
    cc,
    date,
    subject,
    unread: !letter.is('seen'),
    flagged: letter.is('flagged'),
    answered: isAnswered || undefined,
    text,
    truncated: truncated || !isLast,
    fromHtml: mail.fromHtml,
    attachments: attachments.slice(0, maxAttachments),
    appointments: appointments.length > 0 ? appointments : undefined,
    automatic,
  };
  return mailResult(lines.join('\n'), dropUndefined(record));
};

function automaticText(reason: string): string {
  return reason === 'delivery report'
    ? "A mail server's report on a letter from here, which may not have arrived – the report itself needs no reply."
    : `Sent automatically (${reason}) – it needs no reply.`;
}

function attachmentsText(attachments: readonly MailAttachment[], maybeMore: boolean): string {
  const { items, rest } = listPortion(
    attachments,
    maxAttachments,
    (left) => `${left} more, which save_attachment saves by their number`,
  );
  const shown = items.map(({ name, type, size }) => `${name} (${type}, ${size} bytes)`);
  return `Attachments (${attachments.length}${maybeMore ? ', maybe more' : ''}): ${[...shown, ...(rest ? [rest] : [])].join('; ')}`;
}

/** When the appointments are that a letter brings as a file. Its words need not say so. */
async function invitationLines(file: Buffer | undefined, zone: string): Promise<string[]> {
  if (!file) return [];
  const { events } = await inTurns(calendarOf(file.toString(), zone));
  return events.slice(0, maxEvents).map((event) => {
    const { title = 'Appointment', location, rrule, cancelled } = event;
    const more = [location, rrule && 'repeated', cancelled && 'cancelled'].filter((text) => typeof text === 'string');
    return `Appointment in it: ${[brief(title, maxText), timeOf(event, zone), ...more.map((text) => brief(text, maxText))].join(' · ')}`;
  });
}

function timeOf(event: IcsEvent, zone: string): string {
  const { days, ms } = eventLength(event);
  const { allDay, date, at } = event.start;
  return allDay
    ? wholeDaysText(date, laterDate(date, days - 1))
    : `${whenText(at, at + days * dayMs + ms, zone)} (${zone})`;
}

/** Whoever called the tool stores the file, as it does with those of every app. */
export const saveAttachment: MailTool = async (context, args) => {
  const { number = 1 } = args;
  const attachments = openAttachments(await loadWhole(context, requiredText(args, 'id')));
  const wanted = attachments[Number(number) - 1];
  if (!wanted) throw new MailError(`There is no attachment ${number}: the message has ${attachments.length}.`);
  const { name, type, size, bytes } = wanted;
  if (size === 0) throw new MailError(`${name} is empty.`);
  const uri = `attachment:/${encodeURIComponent(name)}`;
  return {
    content: [
      { type: 'text', text: `Attachment ${number} of ${attachments.length}: ${name}` },
      { type: 'resource', resource: { uri, mimeType: type, blob: bytes.toString('base64') } },
    ],
    structuredContent: { name, type, size },
  };
};
