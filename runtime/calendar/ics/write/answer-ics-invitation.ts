import type { MeetingAnswer } from '../../meetings/meeting.ts';
import { splitContentLine } from '../content-line.ts';
import { lineAddress, readObjectLines } from './object-lines.ts';
import { joinIcsLines } from './write-lines.ts';

/** The organizer's object with the answer in it; nothing when the address is not invited. */
export function answerIcsInvitation(text: string, address: string, answer: MeetingAnswer): string | undefined {
  let isInvited = false;
  const lines = readObjectLines(text).map((line) => {
    if (line.event === undefined || line.name !== 'ATTENDEE' || lineAddress(line) !== address) return line.text;
    isInvited = true;
    return withAnswer(line.text, answer);
  });
  return isInvited ? joinIcsLines(lines) : undefined;
}

function withAnswer(line: string, answer: MeetingAnswer): string {
  const { head = [], value = '' } = splitContentLine(line) ?? {};
  const partstat = `PARTSTAT=${answer.toUpperCase()}`;
  const kept = head.filter((part) => !/^RSVP=/i.test(part)).map((part) => (/^PARTSTAT=/i.test(part) ? partstat : part));
  return `${(kept.includes(partstat) ? kept : [...kept, partstat]).join(';')}:${value}`;
}
