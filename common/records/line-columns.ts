import type { MessagePriority } from '../chats/line-levels.ts';
import { jsonList, textOrUndefined, toJson } from '../columns.ts';
import { unturned } from '../text/unturned.ts';
import { cell, flag, list, maybeNumber, number, object, text, word } from './cells.ts';
import type { Attachment, AuthorKind, MessageKind, MessageMeta, MessageState } from './message.ts';
import { type SharedColumn, whole, wholeRead } from './shared-column.ts';

/** Earlier versions stored an empty text for none. */
const maybeId = cell(
  (stored) => textOrUndefined(stored) || undefined,
  (id) => id ?? null,
);

/** Their names are for people. JSON may spell a sign by its number, so it is read first. */
const attachments = cell(
  (stored) => jsonList<Attachment>(stored).map((one) => ({ ...one, name: unturned(one?.name ?? '') })),
  toJson,
);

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
  reply_to: { kept: maybeId, ...wholeRead },
  run_id: { kept: maybeId, ...whole },
  task_id: { kept: maybeId, ...wholeRead },
  state: { kept: word<MessageState>(), ...wholeRead },
  silent: { kept: flag, ...wholeRead },
  meta: { kept: object<MessageMeta>({}), ...wholeRead },
  created_at: { kept: number, ...wholeRead },
  edited_at: { kept: maybeNumber, ...wholeRead },
} as const satisfies Readonly<Record<string, SharedColumn>>;
