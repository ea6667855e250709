import type { MessagePriority } from '../chats/line-levels.ts';
import { jsonList, toJson } from '../columns.ts';
import { unturned } from '../text/unturned.ts';
import { cell, flag, list, maybeFilled, maybeNumber, number, object, text, word } from './cells.ts';
import type { Attachment, AuthorKind, MessageKind, MessageMeta, MessageState } from './message.ts';
import { type SharedColumn, type Told, whole, wholeRead } from './shared-column.ts';

/** Their names are for people. JSON may spell a sign by its number, so it is read first. */
const attachments = cell(
  (stored) => jsonList<Attachment>(stored).map((one) => ({ ...one, name: unturned(one?.name ?? '') })),
  toJson,
);

interface FromMember {
  by: 'person' | 'agent';
  /** It may still change once the line is posted. Any other that changes fails the test in which it does. */
  later: boolean;
}

interface MetaField {
  /**
   * What a colleague in the chat gets of it: all, a form that `messageForColleague` makes, as it names people or says more
   * than is theirs to know, or nothing. Of their own lines they get no more.
   */
  colleague: Told;
  /** What the outside agent in the chat gets of it. */
  outsider: Told;
  /** Whose lines bring it along from a member's PC, whatever that says. `takenLine` reads it anew. */
  fromMember: 'none' | FromMember;
  /** Where people see it: as a sign in the line's foot (`signs` in `message-foot.tsx`), or in a place of its own. */
  page: 'foot' | 'elsewhere' | 'unseen';
  /** Where agents read it: as a note behind the words (`metaNotes` in `message-text.ts`), or in a place of its own. */
  agents: 'note' | 'elsewhere' | 'unread';
}

/** Lines from a member's PC stand here without it. */
const notFromMembers = { colleague: 'all', outsider: 'none', fromMember: 'none' } as const;
const fromPersons = { ...notFromMembers, fromMember: { by: 'person', later: false } } as const;
const changedByPersons = { ...notFromMembers, fromMember: { by: 'person', later: true } } as const;
const companysOwn = { ...notFromMembers, colleague: 'none' } as const;
const forTheAppAlone = { page: 'unseen', agents: 'unread' } as const;
const elsewhere = { page: 'elsewhere', agents: 'elsewhere' } as const;

export const metaFields = {
  status: { ...notFromMembers, colleague: 'form', outsider: 'form', ...elsewhere },
  via: { ...notFromMembers, page: 'foot', agents: 'note' },
  speech: { ...fromPersons, page: 'unseen', agents: 'elsewhere' },
  marks: { ...changedByPersons, page: 'unseen', agents: 'elsewhere' },
  pasted: { ...notFromMembers, ...forTheAppAlone },
  waitedMs: { ...fromPersons, page: 'unseen', agents: 'note' },
  dictation: { ...notFromMembers, ...elsewhere },
  modelHint: { ...notFromMembers, outsider: 'all', ...elsewhere },
  model: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  effort: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  temperature: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  secrets: { ...companysOwn, ...elsewhere },
  ultra: { ...fromPersons, page: 'foot', agents: 'elsewhere' },
  scheduleId: { ...notFromMembers, ...forTheAppAlone },
  plannedAt: { ...notFromMembers, page: 'foot', agents: 'note' },
  call: { ...changedByPersons, colleague: 'form', page: 'elsewhere', agents: 'note' },
  bridge: { ...notFromMembers, ...elsewhere },
  unsent: { ...notFromMembers, page: 'foot', agents: 'note' },
  answer: { ...notFromMembers, ...elsewhere },
  passedOn: { ...notFromMembers, ...forTheAppAlone },
  behind: { ...companysOwn, ...forTheAppAlone },
  toldAtHome: { ...notFromMembers, ...forTheAppAlone },
  /** A member's PC needs it, too: what others had filled in is no word of its person. */
  answersFor: { ...notFromMembers, ...forTheAppAlone },
  answers: { ...notFromMembers, ...forTheAppAlone },
  readThere: { ...companysOwn, fromMember: { by: 'agent', later: false }, ...forTheAppAlone },
  /** On the page, the paths in its words lead to that PC. */
  pc: { ...companysOwn, page: 'elsewhere', agents: 'note' },
  withTask: { ...notFromMembers, ...forTheAppAlone },
  asks: { ...notFromMembers, colleague: 'form', page: 'elsewhere', agents: 'unread' },
  offer: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  imported: { ...notFromMembers, page: 'foot', agents: 'elsewhere' },
  begunAt: { ...notFromMembers, ...forTheAppAlone },
  error: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  nextTry: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  modelContextRequired: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
  modelContextRejected: { ...notFromMembers, page: 'elsewhere', agents: 'unread' },
} as const satisfies Record<keyof MessageMeta, MetaField>;

type MetaKey = keyof typeof metaFields;
/** The fields of which that is said. */
export type MetaWith<Way> = {
  [Key in MetaKey]: (typeof metaFields)[Key] extends Way ? Key : never;
}[MetaKey];

export const lineColumns = {
  id: { kept: text, ...wholeRead },
  conversation_id: { kept: text, ...wholeRead },
  author_id: { kept: text, ...wholeRead },
  author_kind: { kept: word<AuthorKind>(), ...wholeRead },
  kind: { kept: word<MessageKind>(), ...wholeRead },
  body: { kept: text, ...wholeRead },
  attachments: { kept: attachments, ...wholeRead },
  mentions: { kept: list<string>(), ...wholeRead },
  priority: { kept: word<MessagePriority>(), ...wholeRead },
  reply_to: { kept: maybeFilled, ...wholeRead },
  run_id: { kept: maybeFilled, ...whole },
  task_id: { kept: maybeFilled, ...wholeRead },
  state: { kept: word<MessageState>(), ...wholeRead },
  silent: { kept: flag, ...wholeRead },
  meta: { kept: object<MessageMeta>({}), ...wholeRead },
  created_at: { kept: number, ...wholeRead },
  edited_at: { kept: maybeNumber, ...wholeRead },
} as const satisfies Readonly<Record<string, SharedColumn>>;
