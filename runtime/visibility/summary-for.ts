import { dropUndefined, type EachField } from '../../common/columns.ts';
import type { ChatSummary } from '../../common/records/conversation.ts';

/** Who gets less of a chat's summary than the owner, for whom it is made. Scripts count as agents; an outsider is an outside agent. */
type Reader = 'agent' | 'colleague' | 'outsider';

/** All of it, a form that is made for this reader, or nothing. */
type Told = 'all' | 'form' | 'none';

const toAll = { agent: 'all', colleague: 'all', outsider: 'all' } as const;
const inForm = { agent: 'all', colleague: 'form', outsider: 'form' } as const;

const told = {
  id: toAll,
  title: toAll,
  titleNamed: toAll,
  spaceId: { agent: 'all', colleague: 'all', outsider: 'none' },
  createdBy: { agent: 'all', colleague: 'form', outsider: 'all' },
  pinned: inForm,
  settings: inForm,
  createdAt: toAll,
  updatedAt: toAll,
  archivedAt: toAll,
  lastMessageAt: toAll,
  lastSeq: toAll,
  members: inForm,
  unread: inForm,
  importantUnread: { agent: 'all', colleague: 'form', outsider: 'none' },
  openTasks: { agent: 'all', colleague: 'form', outsider: 'all' },
  last: inForm,
  task: toAll,
  ofCompany: toAll,
  ofOthers: toAll,
  deserted: toAll,
  /** What the person types is said to nobody before they send it. */
  draft: { agent: 'none', colleague: 'none', outsider: 'none' },
} as const satisfies Record<keyof ChatSummary, Record<Reader, Told>>;

type InForm<To extends Reader> = {
  [Fact in keyof typeof told]: (typeof told)[Fact][To] extends 'form' ? Fact : never;
}[keyof typeof told];

/** Every summary that is not for the owner is made here, so that a new fact of chats is decided for all readers. */
export function summaryFor<To extends Reader>(
  reader: To,
  chat: ChatSummary,
  forms: EachField<Pick<ChatSummary, InForm<To>>>,
): ChatSummary {
  const isWhole = ([fact]: [string, unknown]) => told[fact as keyof ChatSummary]?.[reader] === 'all';
  const whole = Object.fromEntries(Object.entries(chat).filter(isWhole)) as unknown as ChatSummary;
  return dropUndefined<ChatSummary>({ ...whole, ...forms });
}
