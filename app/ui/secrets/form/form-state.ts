import { newId } from '../../../../common/ids.ts';
import type {
  FieldKind,
  GroupKind,
  SecretFolder,
  SecretGroupInfo,
  SecretInfo,
  SecretKind,
} from '../../../../common/records/secret.ts';
import { fieldKinds, groupFieldTemplates } from '../../../../common/records/secret.ts';
import { secretKindOptions } from '../secret-labels.ts';

export type MissingSecret = SecretFolder['missing'][number];

/** What a form edits: a single secret, a group with its fields, or a catalog entry that has no value yet. */
export interface FormTarget {
  secret?: SecretInfo;
  group?: SecretGroupInfo;
  fields?: SecretInfo[];
  missing?: MissingSecret;
}

export interface GroupField {
  /** Tells the rows of the form apart. */
  key: string;
  /** Of a stored field. */
  id?: string;
  unreadable?: boolean;
  template?: boolean;
  removed?: boolean;
  field: string;
  kind: FieldKind;
  value: string;
}

interface FormTexts {
  name: string;
  purpose: string;
}

export type GroupForm = FormTexts & { kind: GroupKind; fields: GroupField[] };
type SingleForm = FormTexts & { kind: SecretKind; value: string };
export type SecretFormState = GroupForm | SingleForm;

export const maxGroupFields = 20;

export function startingForm({ secret, group, fields, missing }: FormTarget): SecretFormState {
  const stored = secret ?? group;
  const texts = { name: stored?.label ?? missing?.name ?? '', purpose: stored?.description ?? missing?.purpose ?? '' };
  // A single secret of the kind "card" is no group.
  if (secret) return { ...texts, kind: secret.kind, value: '' };
  const kind = group?.kind ?? secretKindOptions.find(({ value }) => value === missing?.kind)?.value ?? 'login';
  return formOfKind(texts, kind, fields);
}

export function formOfKind(
  { name, purpose }: FormTexts,
  kind: (typeof secretKindOptions)[number]['value'],
  stored?: SecretInfo[],
): SecretFormState {
  const isGroup = kind === 'login' || kind === 'card' || kind === 'other';
  return isGroup
    ? { name, purpose, kind, fields: blankSecretFields(kind, stored) }
    : { name, purpose, kind, value: '' };
}

export function blankField(): GroupField {
  return { key: newId('req'), field: '', kind: 'password', value: '' };
}

function blankSecretFields(kind: GroupKind, stored: SecretInfo[] = []): GroupField[] {
  const template = groupFieldTemplates[kind];
  const ofStored = ({ id, unreadable, field = '', kind }: SecretInfo): GroupField => ({
    ...blankField(),
    id,
    unreadable,
    field,
    kind: fieldKinds.find((known) => known === kind) ?? 'password',
  });
  const fields = [
    ...template.map((place) => {
      const filled = stored.find(({ field }) => field === place.field);
      return { ...(filled ? ofStored(filled) : { ...blankField(), ...place }), template: true };
    }),
    ...stored.filter((secret) => !template.some(({ field }) => field === secret.field)).map(ofStored),
  ];
  return fields.length > 0 ? fields : [blankField()];
}

export function fieldKey(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replace(/\s+/g, '_')
    .replace(/[^a-z\d_-]/g, '')
    .replace(/^[^a-z]+/, '')
    .slice(0, 40);
}
