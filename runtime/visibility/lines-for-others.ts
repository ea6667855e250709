import { isPlainObject, type JsonObject } from '../../common/json.ts';
import type { CallRecord, CallSummary } from '../../common/records/call.ts';
import { metaFields } from '../../common/records/line-columns.ts';
import type { LineCall, Message, StatusLine } from '../../common/records/message.ts';
import type { Services } from '../services.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { knownMemberName } from './member-names.ts';
import { formForColleague, inForm, notToOutsider, toAll, toldTo, toNone } from './told.ts';

/** What a line's `meta` tells stands in `metaFields`. */
const lineTells = {
  id: toAll,
  seq: toAll,
  conversationId: toAll,
  authorId: formForColleague,
  authorKind: toAll,
  kind: toAll,
  body: formForColleague,
  attachments: toAll,
  mentions: formForColleague,
  priority: toAll,
  replyTo: toAll,
  runId: notToOutsider,
  taskId: toAll,
  state: toAll,
  silent: toAll,
  meta: inForm,
  createdAt: toAll,
  editedAt: toAll,
} as const satisfies Record<keyof Message, object>;

/** What a call cost, which accounts could not carry it and what its agents worked on besides is the owner's matter. */
const callTells = {
  id: toAll,
  participant: toAll,
  name: toAll,
  pc: toAll,
  person: toAll,
  personId: toAll,
  memberId: toAll,
  relay: toAll,
  to: toAll,
  voice: toAll,
  spoken: toAll,
  unheard: toAll,
  lines: toAll,
  ring: toAll,
  startedAt: toAll,
  endedAt: toAll,
  joined: toAll,
  called: toAll,
  heldSince: toAll,
  holderOut: toAll,
  met: toAll,
  agents: toAll,
  present: toAll,
  liveVoice: toAll,
  attendance: toAll,
  paidSince: toAll,
  stop: toNone,
  byPc: toNone,
  summary: inForm,
  voiceFailures: toNone,
} as const satisfies Record<keyof LineCall | keyof CallRecord, object>;

const summaryTells = {
  in: toAll,
  listened: toAll,
  stops: toAll,
  given: toAll,
  engine: toAll,
  costUsd: toNone,
  verdicts: toAll,
  text: toAll,
} as const satisfies Record<keyof CallSummary, object>;

export function messageForColleague(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  personId: string,
  line: Message,
): Message {
  const { status, call, asks } = line.meta;
  const view = (id: string) => idForColleague(personId, id);
  const text = status && memberChangeText(services, personId, status);
  return toldTo('colleague', line, lineTells, {
    authorId: view(line.authorId),
    body: text ?? line.body,
    mentions: line.mentions.map(view),
    meta: toldTo('colleague', line.meta, metaFields, {
      status: status && statusForColleague(status, view, text),
      call: call && callForColleague(call),
      asks: asks && view(asks),
    }),
  });
}

export function messageForOutsider(line: Message): Message {
  const { status } = line.meta;
  const meta = toldTo('outsider', line.meta, metaFields, {
    status: status && { type: status.type, text: status.text },
  });
  return toldTo('outsider', line, lineTells, { meta });
}

function statusForColleague(status: StatusLine, view: (id: string) => string, text = status.text): StatusLine {
  const inView = (details: JsonObject): JsonObject =>
    Object.fromEntries(
      Object.entries(details).map(([key, value]) => {
        if (isPlainObject(value)) return [key, inView(value)];
        return [key, memberIdDetails.includes(key) && typeof value === 'string' ? view(value) : value];
      }),
    );
  return { type: status.type, text, ...(status.details && { details: inView(status.details) }) };
}

const memberIdDetails = ['memberId', 'by', 'authorId'];

function callForColleague(call: LineCall & Partial<CallRecord>): LineCall {
  const { summary } = call;
  return toldTo('colleague', call, callTells, { summary: summary && toldTo('colleague', summary, summaryTells, {}) });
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

const memberChangeVerbs = new Map([
  ['member_added', 'Added'],
  ['member_removed', 'Removed'],
]);
