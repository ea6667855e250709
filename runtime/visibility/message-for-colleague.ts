import { isPlainObject, type JsonObject } from '../../common/json.ts';
import type { CallRecord } from '../../common/records/call.ts';
import type { LineCall, Message, StatusLine } from '../../common/records/message.ts';
import type { Services } from '../services.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { knownMemberName } from './member-names.ts';

const memberIdDetails = ['memberId', 'by', 'authorId'];
const memberChangeVerbs = new Map([
  ['member_added', 'Added'],
  ['member_removed', 'Removed'],
]);

export function messageForColleague(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  personId: string,
  line: Message,
): Message {
  const { secrets: _, behind: __, readThere: ___, pc: ____, call, asks, ...rest } = line.meta;
  const view = (id: string) => idForColleague(personId, id);
  const meta = { ...rest, ...(asks && { asks: view(asks) }), ...(call && { call: callForColleague(call) }) };
  const shown = { ...line, authorId: view(line.authorId), mentions: line.mentions.map(view), meta };
  if (!meta.status?.details) return shown;

  const inView = (details: JsonObject): JsonObject =>
    Object.fromEntries(
      Object.entries(details).map(([key, value]) => {
        if (isPlainObject(value)) return [key, inView(value)];
        return [key, memberIdDetails.includes(key) && typeof value === 'string' ? view(value) : value];
      }),
    );
  const text = memberChangeText(services, personId, meta.status);
  const status = { ...meta.status, text: text ?? meta.status.text, details: inView(meta.status.details) };
  return { ...shown, body: text ?? line.body, meta: { ...meta, status } };
}

/** What a call cost, which accounts could not carry it and what its agents worked on besides is the owner's matter. */
function callForColleague(call: LineCall & Partial<CallRecord>): LineCall {
  const { voiceFailures: _, byPc: __, stop: ___, summary, ...shown } = call;
  if (!summary) return shown;
  const { costUsd: ____, ...rest } = summary;
  return Object.assign(shown, { summary: rest });
}

/** The stored text is written for the owner, whom it calls "You". */
function memberChangeText(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  personId: string,
  { type, details }: StatusLine,
): string | undefined {
  const verb = memberChangeVerbs.get(type);
  const memberId = details?.memberId;
  if (!verb || typeof memberId !== 'string') return undefined;
  if (memberId === personId) return `${verb} you`;
  return `${verb} ${services.people.nameOf(memberId) ?? knownMemberName(services, memberId) ?? 'a former member'}`;
}
