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

interface MetaField {
  /**
   * What a colleague in the chat gets of it: all, a form that `messageForColleague` makes, as it names people or says more
   * than is theirs to know, or nothing. Of their own lines they get no more.
   */
  colleague: Told;
  /** What the outside agent in the chat gets of it. */
  outsider: Told;
  /**
   * Whose lines bring it along from a member's PC, whatever that says. `takenLine` reads it anew, and only once: what that PC
   * changes in a line later brings its words alone.
   */
  fromMember: 'person' | 'agent' | 'none';
}

const shown = { colleague: 'all', outsider: 'none', fromMember: 'none' } as const;
const ofPerson = { ...shown, fromMember: 'person' } as const;
const companysOwn = { ...shown, colleague: 'none' } as const;

export const metaFields = {
  status: { colleague: 'form', outsider: 'form', fromMember: 'none' },
  via: shown,
  speech: ofPerson,
  marks: ofPerson,
  pasted: shown,
  waitedMs: ofPerson,
  dictation: shown,
  modelHint: { ...shown, outsider: 'all' },
  model: shown,
  effort: shown,
  temperature: shown,
  secrets: companysOwn,
  ultra: ofPerson,
  scheduleId: shown,
  plannedAt: shown,
  call: { ...ofPerson, colleague: 'form' },
  bridge: shown,
  unsent: shown,
  answer: shown,
  passedOn: shown,
  behind: companysOwn,
  toldAtHome: shown,
  /** A member's PC needs it, too: what others had filled in is no word of its person. */
  answersFor: shown,
  answers: shown,
  readThere: { ...companysOwn, fromMember: 'agent' },
  pc: companysOwn,
  withTask: shown,
  asks: { ...shown, colleague: 'form' },
  offer: shown,
  imported: shown,
  begunAt: shown,
  error: shown,
  modelContextRequired: shown,
  modelContextRejected: shown,
} as const satisfies Record<keyof MessageMeta, MetaField>;

type MetaKey = keyof typeof metaFields;
/** The fields that are for colleagues, or come from members, in this way. */
export type MetaWith<Way extends Partial<MetaField>> = {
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
