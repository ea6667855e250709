import { called, flag, maybeNumber, maybeText, number, object, text } from './cells.ts';
import type { ChatSettings } from './conversation.ts';
import { type Field, own, read, type SharedColumn, single, wholeRead } from './shared-column.ts';

const settingsFields = {
  system: read,
  room: read,
  calls: single,
  defaultRoom: read,
  hiddenFromList: single,
  direct: read,
  directPair: { with: 'direct', member: 'read' },
  wasDirect: { with: 'direct' },
  peopleChat: read,
  mailboxes: single,
  bridged: single,
  parentId: { own: true, member: 'read' },
  namedBy: single,
  image: read,
  replyModes: single,
  notifications: own,
  sound: own,
  history: read,
  models: single,
  modelHints: { with: 'models' },
  efforts: { with: 'models' },
  temperatures: { with: 'models' },
  suggestedAt: single,
} as const satisfies Record<keyof ChatSettings, Field>;

export const chatColumns = {
  id: { kept: text, ...wholeRead },
  title: { kept: called, ...read },
  title_named: { kept: flag, with: 'title', member: 'read' },
  space_id: { kept: maybeText, ...single },
  created_by: { kept: text, ...wholeRead },
  pinned: { kept: flag, ...own },
  settings: { kept: object<ChatSettings>({}), member: 'read', fields: settingsFields },
  created_at: { kept: number, ...wholeRead },
  updated_at: { kept: number, ...wholeRead },
  archived_at: { kept: maybeNumber, ...own },
} as const satisfies Readonly<Record<string, SharedColumn>>;
