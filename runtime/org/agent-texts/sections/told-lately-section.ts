import { textWithoutBlocks } from '../../../../common/blocks/message/message-blocks.ts';
import type { Message } from '../../../../common/records/message.ts';
import { joined, quoted, section } from '../../../../common/text/wording.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { linesToldSince } from '../../chats/stores/told-lines.ts';
import { lookUp } from '../look-up.ts';

export const toldLatelyMs = 30 * minuteMs;
const maxLines = 8;
const linesLookedAt = 50;
const heading = `## Told the person lately
What colleagues told a person in the last 30 minutes – before I write about the same thing, I add only what is new, where they said it.`;

export function toldLatelySection(services: Services, reader: TurnReader): string {
  const zone = personZone(services);
  const since = services.clock.now() - toldLatelyMs;
  const found = lookUp(services, () => linesToldSince(services.db, since, reader.agentId, linesLookedAt)) ?? [];
  const told = reader.lines(found).slice(0, maxLines);
  const lines = told.reverse().map((line) => {
    const author = lookUp(services, () => knownMemberName(services, line.authorId)) ?? 'a colleague';
    const where = lookUp(services, () => placeOf(services, line)) ?? line.conversationId;
    return `- ${clockTime(line.createdAt, zone)} ${author} in ${where}: ${quoted(textWithoutBlocks(line.body) || line.body, 90)}`;
  });
  return section(heading, lines);
}

function placeOf(services: Services, { conversationId, authorId }: Message): string {
  const title = chatTitleOf(services, conversationId, authorId);
  return joined(' ', [conversationId, title && quoted(title, 60)]);
}
