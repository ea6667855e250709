import type { FieldKind } from '../../../../common/records/secret.ts';
import { guessSecretKind } from '../../../../common/secrets/guess-secret-kind.ts';
import { brief, cutText } from '../../../../common/text/cut-text.ts';
import { registrableDomain, siteHost } from '../../../net/sites.ts';
import { maxDescriptionChars, maxLabelChars, maxTagChars } from '../vault/filing.ts';
import type { SaveGroupRequest } from '../vault/plan-group.ts';
import type { CardItem, ImportItem, LoginItem, ValueItem } from './formats/import-item.ts';

export const differsTag = 'imported – differs from a stored login';
const maxOwnTags = 9;

/** Where and when the entries came from. */
export interface ImportOrigin {
  format: string;
  fileName?: string;
  date: string;
  tag: string;
}

export type ImportedGroup = Omit<SaveGroupRequest, 'fields'> & {
  label: string;
  fields: { field: string; kind: FieldKind; value: string }[];
};

/** What two logins are compared by. */
export function comparedSite(address: string | undefined): string | undefined {
  return !address || address.startsWith('android app ') ? address : (registrableDomain(address) ?? address);
}

/** Nothing for the words that an earlier import put there. */
export function ownDescription({ description = '' }: Pick<ImportItem, 'description'>): string | undefined {
  const isOwn = description && !/not described (?:or checked )?yet/i.test(description);
  return isOwn ? cutText(description, maxDescriptionChars) : undefined;
}

/** Whether some of the words around its values find no room in the vault. */
export function losesWords({ shortened, tags = [], description = '' }: ImportItem): boolean {
  const losesTags = tags.length > maxOwnTags || tags.some((tag) => tag.length > maxTagChars);
  return shortened || losesTags || description.length > maxDescriptionChars;
}

export function importedValue(item: ValueItem, origin: ImportOrigin) {
  const { name, value, url, route, kind = guessSecretKind(name) } = item;
  const description =
    ownDescription(item) ?? `Imported from ${origin.fileName ?? origin.format} on ${origin.date}; not described yet.`;
  return { label: name, kind, value, description, route, tags: tagsOf(item, origin), source: url && siteHost(url) };
}

export function importedCard(item: CardItem, origin: ImportOrigin): ImportedGroup {
  return {
    label: item.name ?? `Card •••• ${item.number.replace(/\D/g, '').slice(-4)}`,
    kind: 'card',
    route: item.route,
    tags: tagsOf(item, origin),
    description:
      ownDescription(item) ?? `Payment card imported from ${origin.format} on ${origin.date}; not described yet.`,
    fields: givenFields(
      ['number', 'card', item.number],
      ['expiry', 'card', item.expiry],
      ['cvc', 'card', item.cvc],
      ['holder', 'text', item.holder],
      ['notes', 'note', item.notes],
    ),
  };
}

export function loginLabel({ name, url }: LoginItem): string {
  return cutText(name ?? comparedSite(url) ?? 'Imported login', maxLabelChars);
}

/** `differsFrom` is the stored login with the same site and user name, but another password. */
export function importedLogin(item: LoginItem, origin: ImportOrigin, differsFrom?: string): ImportedGroup {
  const { url } = item;
  const site = comparedSite(url);
  const place = url && url !== site && url !== `https://${site}` ? `${site} (${cutText(url, 200)})` : site;
  const sentences = [
    `Sign-in for ${place ?? 'an unknown site'}. Imported from ${origin.format} on ${origin.date}; not described or checked yet.`,
    ...(differsFrom
      ? [`The same site and username are stored as ${differsFrom} with another password – one of the two is outdated.`]
      : []),
  ];
  return {
    label: loginLabel(item),
    kind: 'login',
    // Its password goes unasked to this host alone.
    source: (url && siteHost(url)) ?? site,
    route: item.route,
    tags: [...tagsOf(item, origin), ...(differsFrom ? [differsTag] : [])],
    description: ownDescription(item) ?? sentences.join(' '),
    fields: givenFields(
      ['username', 'text', item.username],
      ['password', 'password', item.password],
      ['totp', 'totp', item.totp],
      ['notes', 'note', item.notes],
    ),
  };
}

function givenFields(...fields: [field: string, kind: FieldKind, value: string | undefined][]) {
  return fields.flatMap(([field, kind, value]) => (value ? { field, kind, value } : []));
}

function tagsOf({ tags = [], folder }: ImportItem, origin: ImportOrigin): string[] {
  const all = [...tags.slice(0, maxOwnTags), origin.tag, ...(folder ? [`folder ${folder}`] : [])];
  return all.map((tag) => brief(tag, maxTagChars));
}
