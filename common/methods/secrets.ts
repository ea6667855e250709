import type { ReadOf, SentOf } from '../fields/fields.ts';
import { is, readRecord } from '../fields/is.ts';
import { readObject, rejectParam } from '../fields/params.ts';
import {
  type ExportSummary,
  type FillChoice,
  fieldKinds,
  groupKinds,
  type ImportSummary,
  type InputLog,
  type Listed,
  maxFieldChars,
  maxImportChars,
  maxSecretChars,
  type SecretFolder,
  type SecretGroupInfo,
  type SecretInfo,
  secretKinds,
} from '../records/secret.ts';
import { tryParseUrl } from '../web-hosts.ts';
import { maxSecretFieldName, maxSecretName, maxSecretPurpose } from '../written-limits.ts';
import { method, reading, repeatable } from './method.ts';

const value = is.lines(maxSecretChars);
const description = is.lines(maxSecretPurpose, { allowEmpty: true }).maybe();
const route = is.text(40, { allowEmpty: true }).maybe();
const tags = is.texts(12, 120).maybe();

const groupField = {
  id: is.id.maybe(),
  field: is.text(maxSecretFieldName),
  kind: is.oneOf(fieldKinds),
  value: is.lines(maxFieldChars, { allowEmpty: true }).maybe(),
};

const groupFields = is.field<ReadOf<typeof groupField>[], readonly SentOf<typeof groupField>[]>(
  { type: 'array' },
  (params, key) => {
    const list = params[key];
    if (!Array.isArray(list) || list.length > 20) rejectParam(key, 'a list of at most 20 fields');
    const name = `${key}[]`;
    return list.map((entry) => readRecord(groupField, readObject({ [name]: entry }, name), name));
  },
);

const pageUrl = is.field({ type: 'string' }, (params, key) => {
  const sent = params[key];
  const url = typeof sent === 'string' && sent.length <= 4000 ? tryParseUrl(sent.trim()) : undefined;
  return url && /^https?:$/.test(url.protocol) ? url.href : rejectParam(key, "the page's http(s) address");
});

export const secretMethods = {
  'secrets.capture': method<SecretInfo>().takesOnly(
    'Stores a secret that the person gives to the agents of one chat.',
    {
      conversationId: is.id,
      clientId: is.id,
      value,
      description,
    },
  ),
  'secrets.fromMessage': repeatable<{ ids: string[]; known?: { id: string; name: string }[] }>().takesOnly(
    'Stores the marked piece `value` of a message, else every key it holds, and replaces each there by its handle. A marked password that others have too is the stored one that `as` names, or "new"; with "ask", nothing is done and `known` has those.',
    { messageId: is.id.unlisted('maybe'), value: value.bounded().maybe(), as: is.id.maybe() },
  ),
  'secrets.list': reading<Listed<SecretInfo>[]>().takes('Lists the secrets and the fields of groups, without values.'),
  'secrets.save': method<SecretInfo>().takesOnly(
    'Stores a secret, or with its id changes one: what is left out stays.',
    {
      id: is.id.maybe(),
      label: is.text(maxSecretName).maybe(),
      kind: is.oneOf(secretKinds).maybe(),
      value: is.lines(maxSecretChars, { allowEmpty: true }).maybe(),
      hint: is.text(40, { allowEmpty: true }).maybe(),
      route,
      tags,
      description,
    },
  ),
  'secrets.import': method<ImportSummary>().takesOnly(
    'Stores the entries of a password export, a .env file or a flat JSON file, given as its text.',
    { text: is.lines(maxImportChars, { allowEmpty: true }), fileName: is.text(260).maybe() },
  ),
  'secrets.export': method<ExportSummary>().takesOnly(
    'Writes the named entries, else all, with their values into a new CSV file in the Downloads folder.',
    { ids: is.ids(10_000).maybe() },
  ),
  'secrets.folder': repeatable<SecretFolder>().takes(
    'The catalog entries without a value, and the catalog files’ notices.',
  ),
  'secrets.inputLog': reading<InputLog>().takesOnly('The status and log of an input recording.', { id: is.id }),
  'secrets.inputApprove': repeatable<InputLog>().takesOnly('Allows one more replay of an input recording.', {
    id: is.id,
  }),
  'secrets.delete': repeatable().takes('Deletes a secret, or one field of a group.', { id: is.id }),
  'secrets.groups': reading<Listed<SecretGroupInfo>[]>().takes('Lists the logins, cards and other groups of secrets.'),
  'secrets.saveGroup': method<{ group: SecretGroupInfo; fields: SecretInfo[] }>().takesOnly(
    'Stores or changes a login, card or other group together with its fields.',
    {
      id: is.id.maybe(),
      label: is.text(maxSecretName).maybe(),
      kind: is.oneOf(groupKinds).maybe(),
      description,
      route,
      tags,
      fields: groupFields.maybe(),
      remove: is.ids(20).maybe(),
    },
  ),
  'secrets.deleteGroup': repeatable().takes('Deletes a group with all its fields.', { id: is.id }),
  'secrets.fillChoices': reading<FillChoice[]>().takesOnly('The logins offered for a page.', { url: pageUrl }),
  'secrets.fillLogin': repeatable<{ username?: string; password?: string }>().takesOnly(
    "A login's user name and password, for the PC's own browser only.",
    { id: is.id, url: pageUrl },
  ),
};
