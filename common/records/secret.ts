import type { SecretUse } from '../secrets/secret-uses.ts';
import { mebibyte } from '../sizes.ts';

/** What a field of a group may be. */
export const fieldKinds = ['api_key', 'password', 'card', 'token', 'note', 'totp', 'text'] as const;
export const secretKinds = [...fieldKinds, 'input-sequence'] as const;
export const groupKinds = ['login', 'card', 'other'] as const;
/** The standard routes. Any other valid name is a route of the person's own. */
export const secretRoutes = ['logins', 'payment', 'keys', 'servers', 'notes'] as const;

export type FieldKind = (typeof fieldKinds)[number];
export type SecretKind = (typeof secretKinds)[number];
export type GroupKind = (typeof groupKinds)[number];

/** The fields that a new group starts with in forms and imports. */
export const groupFieldTemplates: Record<GroupKind, { field: string; kind: FieldKind }[]> = {
  login: [
    { field: 'username', kind: 'text' },
    { field: 'password', kind: 'password' },
    { field: 'totp', kind: 'totp' },
  ],
  card: [
    { field: 'number', kind: 'card' },
    { field: 'expiry', kind: 'card' },
    { field: 'cvc', kind: 'card' },
    { field: 'holder', kind: 'text' },
  ],
  other: [],
};

/** What secrets and their groups are listed with. Never a value. */
export interface SecretFacts {
  id: string;
  label: string;
  /** The catalog file it is listed in. */
  route: string;
  createdAt: number;
  description?: string;
  tags?: string[];
  /** The site or program it was saved from. */
  source?: string;
  /** This and the next on this PC alone. */
  uses?: number;
  lastUsedAt?: number;
  /** The agent that made it. */
  createdBy?: string;
}

export interface SecretGroupInfo extends SecretFacts {
  kind: GroupKind;
}

/** A secret that stands alone, or a field of a group, which shows its group's route, tags and source. */
export interface SecretInfo extends SecretFacts {
  kind: SecretKind;
  hint?: string;
  /** The chat it was typed into. */
  conversationId?: string;
  /** Both set on a field of a group. */
  group?: Pick<SecretGroupInfo, 'id' | 'label' | 'kind'>;
  field?: string;
  /** This PC cannot decrypt it. */
  unreadable?: true;
}

/** One line of an input recording's log. */
export interface RecordingLog {
  at: number;
  agent: string;
  device: string;
  action: 'record' | 'refused' | 'approved' | 'replay';
  result: string;
}

/** What may be shown of an input recording: never its points, labels or strokes. */
export interface InputLog {
  /** "check" after a replay that seemed to fail. */
  status: 'ready' | 'check';
  device: string;
  app: string;
  entries: RecordingLog[];
}

/** A secret or group as the methods list it. */
export type Listed<Entry extends SecretFacts> = Entry & {
  /** What works with it; of a group, with any of its fields. */
  usedBy?: SecretUse[];
};

/** What the catalog files hold beyond the vault. */
export interface SecretFolder {
  /** Entries that somebody wrote into a file, and that have no value yet. */
  missing: { id: string; name: string; purpose?: string; kind: string; route: string; tags?: string[] }[];
  /** What is wrong with a file; `id` is its route. */
  notices: { id: string; problem: string; text: string; at: number }[];
}

/** A login that the PC's own browser offers on a page. */
export interface FillChoice {
  id: string;
  label: string;
  site?: string;
  /** It was saved from the page's site. */
  suggested?: true;
}

/** Of a single secret, and of a field of a group. Nothing longer is cut: it is refused. */
export const maxSecretChars = 16_384;
export const maxFieldChars = 4096;
export const maxImportChars = 5 * mebibyte;

/** An entry of an imported file that is not in the vault, or not all of it. */
export interface NotImported {
  name: string;
  reason: string;
  outcome: 'skipped' | 'failed';
}

/** What an import did. Never a value. */
export interface ImportSummary {
  /** Whose export it was, such as "Firefox". */
  format: string;
  /** New logins. */
  added: number;
  cards: number;
  /** New secrets that stand alone. */
  keys: number;
  /** Stored already, or repeated in the file. */
  unchanged: number;
  /** New logins whose site and user name are stored with another password too. */
  differing: number;
  skipped: number;
  /** Not stored, or not completely. */
  failed: number;
  /** Every new entry carries it. */
  tag: string;
  /** New entries that came with a description of their own. */
  described?: number;
  /** Stored with every value, but not with all of their name, tags or address. */
  shortened?: number;
  /** The first 50. */
  notImported?: NotImported[];
  /** The task of sorting the new entries, and the name of the agent who has it. */
  reviewTaskId?: string;
  reviewer?: string;
}

export interface ExportSummary {
  /** The path written. */
  file: string;
  count: number;
  skipped: number;
  notFound?: string[];
  /** How many payment entries were left out. */
  payment?: number;
}
