import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { knownMemberName } from '../../../org/member-names.ts';
import type { Services } from '../../../services.ts';
import { renderForTelegram } from './render-for-telegram.ts';
import { splitForTelegram } from './split-for-telegram.ts';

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
