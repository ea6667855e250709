import { dropUndefined } from '../../common/columns.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';
import type { CallRecord } from '../../common/records/call.ts';
import { type MetaWith, metaFields } from '../../common/records/line-columns.ts';
import type { LineCall, Message, MessageMeta, StatusLine } from '../../common/records/message.ts';
import type { Services } from '../services.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { knownMemberName } from './member-names.ts';

const shownWhole = new Set(
  Object.entries(metaFields).flatMap(([name, { colleague }]) => (colleague === 'all' ? name : [])),
);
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
  const { status, call, asks } = line.meta;
  const view = (id: string) => idForColleague(personId, id);
  const text = status && memberChangeText(services, personId, status);
  const forms: { [Key in MetaWith<{ colleague: 'form' }>]: MessageMeta[Key] } = {
    status: status && statusForColleague(status, view, text),
    call: call && callForColleague(call),
    asks: asks && view(asks),
  };
  const whole = Object.entries(line.meta).filter(([name]) => shownWhole.has(name));
  const meta: MessageMeta = dropUndefined({ ...Object.fromEntries(whole), ...forms });
  return { ...line, body: text ?? line.body, authorId: view(line.authorId), mentions: line.mentions.map(view), meta };
}

function statusForColleague(status: StatusLine, view: (id: string) => string, text = status.text): StatusLine {
  const inView = (details: JsonObject): JsonObject =>
    Object.fromEntries(
      Object.entries(details).map(([key, value]) => {
        if (isPlainObject(value)) return [key, inView(value)];
        return [key, memberIdDetails.includes(key) && typeof value === 'string' ? view(value) : value];
      }),
    );
  return status.details ? { ...status, text, details: inView(status.details) } : status;
}

/** What a call cost, which accounts could not carry it and what its agents worked on besides is the owner's matter. */
const toldOfCall = {
  id: true,
  participant: true,
  name: true,
  pc: true,
  person: true,
  personId: true,
  memberId: true,
  relay: true,
  to: true,
  voice: true,
  spoken: true,
  unheard: true,
  startedAt: true,
  lines: true,
  joined: true,
  called: true,
  heldSince: true,
  holderOut: true,
  met: true,
  endedAt: true,
  ring: true,
  agents: true,
  present: true,
  liveVoice: true,
  attendance: true,
  paidSince: true,
  stop: false,
  byPc: false,
  summary: true,
  voiceFailures: false,
} as const satisfies Record<keyof LineCall | keyof CallRecord, boolean>;

function callForColleague(call: LineCall & Partial<CallRecord>): LineCall {
  const told = Object.entries(call).filter(([name]) => toldOfCall[name as keyof typeof toldOfCall]);
  const { summary, ...shown } = Object.fromEntries(told) as unknown as typeof call;
  if (!summary) return shown;
  const { costUsd: _, ...rest } = summary;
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
