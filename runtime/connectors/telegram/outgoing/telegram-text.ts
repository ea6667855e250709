import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { renderForTelegram } from './render-for-telegram.ts';

const maxMessageChars = 4096;

/** A line as the messages that Telegram gets. Whoever reads them there may know no secret of the company. */
export function telegramPieces(services: Services, { authorId, body, attachments }: Message): string[] {
  const files = attachments.map(({ name }) => `[file: ${name}]`);
  const said = [renderForTelegram(body), ...files].filter(Boolean).join('\n');
  return splitForTelegram(services.secrets.redact(`${writerName(services, authorId)}: ${said}`));
}

export function ownerName(services: Services): string {
  return knownMemberName(services, humanId) || 'CEO';
}

function writerName(services: Services, authorId: string): string {
  if (authorId === humanId) return ownerName(services);
  return knownMemberName(services, authorId) || (isPersonId(authorId) ? 'Colleague' : 'Agent');
}

/** Texts that Telegram takes, cut where a reader would pause. */
export function splitForTelegram(text: string, max = maxMessageChars): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > max) {
    const piece = rest.slice(0, cutPoint(rest, max));
    pieces.push(piece.trimEnd());
    rest = rest.slice(piece.length).trimStart();
  }
  return [...pieces, rest.trimEnd()].filter(Boolean);
}

function cutPoint(text: string, max: number): number {
  const points = ['\n\n', '\n', ' '].map((pause) => text.lastIndexOf(pause, max));
  return points.find((point) => point >= max / 2) ?? firstChars(text, max).length;
}
