import { humanId } from '../../common/ids.ts';
import { isPlainObject } from '../../common/json.ts';
import type { CallRecord, CallSummary } from '../../common/records/call.ts';
import { metaFields } from '../../common/records/line-columns.ts';
import type { LineCall, Message, StatusDetails, StatusLine, StatusType } from '../../common/records/message.ts';
import type { Services } from '../services.ts';
import { type ChatAccess, colleagueChatAccess, readsAll, readsTime } from './chat-access.ts';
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
  lines: inForm,
  ring: inForm,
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
  services: Pick<Services, 'db' | 'settings' | 'agents' | 'people'>,
  personId: string,
  line: Message,
): Message {
  const { status, call, asks } = line.meta;
  const view = (id: string) => idForColleague(personId, id);
  const text = status && textForColleague(services, personId, status);
  return toldTo('colleague', line, lineTells, {
    authorId: view(line.authorId),
    body: text ?? line.body,
    mentions: line.mentions.map(view),
    meta: toldTo('colleague', line.meta, metaFields, {
      status: status && statusForColleague(status, view, text),
      call:
        call && callForColleague(call, call.lines && colleagueChatAccess(services.db, personId, line.conversationId)),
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
  // People are named there under many words, and nothing else reads like their ids.
  const inView = (value: unknown): unknown => {
    if (isPlainObject(value)) return Object.fromEntries(Object.entries(value).map(([key, one]) => [key, inView(one)]));
    return typeof value === 'string' ? view(value) : value;
  };
  return { type: status.type, text, ...(status.details && { details: inView(status.details) as StatusDetails }) };
}

/** Whoever came into the chat during the call learns what was said since, and not what it was about. */
function callForColleague(
  call: LineCall & Partial<CallRecord>,
  access: Pick<ChatAccess, 'times'> = { times: [] },
): LineCall & Partial<CallRecord> {
  const { summary, lines, ring, startedAt = 0, endedAt = startedAt } = call;
  const isWhole = readsAll(access, startedAt, endedAt);
  const told = summary && toldTo('colleague', summary, summaryTells, {});
  return toldTo('colleague', call, callTells, {
    lines: lines?.filter(({ at }) => readsTime(access, at)),
    ring: isWhole ? ring : undefined,
    summary: isWhole || !told ? told : { in: told.in, listened: told.listened, stops: told.stops },
  });
}

type TextForColleague = (status: StatusLine, nameOf: (id: string) => string) => string | undefined;

/** The stored text is written for the owner, whom it may call "you". What a colleague reads instead, if anything. */
const textsForColleague: Record<StatusType, 'the same' | TextForColleague> = {
  note: 'the same',
  renamed: 'the same',
  unarchived: ({ text }, nameOf) => text.replace(/\byou$/, () => nameOf(humanId)),
  member_added: ({ details }, nameOf) => details?.memberId && `Added ${nameOf(details.memberId)}`,
  member_removed: ({ details }, nameOf) => details?.memberId && `Removed ${nameOf(details.memberId)}`,
  // An agent leads.
  lead_changed: 'the same',
  schedule_created: 'the same',
  handoff: 'the same',
  task_done: 'the same',
  work_held: 'the same',
};

function textForColleague(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  personId: string,
  status: StatusLine,
): string | undefined {
  const nameOf = (id: string) => {
    if (id === personId) return 'you';
    const name = services.people.nameOf(id) ?? knownMemberName(services, id);
    return name ?? (id === humanId ? 'the owner' : 'a former member');
  };
  // A newer version may know more of them.
  const told: 'the same' | TextForColleague | undefined = textsForColleague[status.type];
  return typeof told === 'function' ? told(status, nameOf) : undefined;
}
