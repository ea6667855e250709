import { throwBadRequest } from '../../../../common/errors.ts';
import type { GroupKind, SecretKind, secretRoutes } from '../../../../common/records/secret.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { rulesByWord } from '../../../../common/word-rules.ts';
import type { GroupRow, ListedSecret } from './secret-store.ts';

export const maxLabelChars = 120;
export const maxDescriptionChars = 4000;
export const maxTagChars = 120;
const maxTags = 12;

const serverWords =
  /\b(?:ssh|s?ftp|server|vps|hosting|database|postgres(?:ql)?|mysql|mariadb|mongo(?:db)?|redis|rdp|vpn|imap|smtp|router|nas)\b/i;

const usualRouteOf = rulesByWord<SecretKind | GroupKind, (typeof secretRoutes)[number]>(
  {
    api_key: 'keys',
    token: 'keys',
    password: 'logins',
    totp: 'logins',
    login: 'logins',
    card: 'payment',
    note: 'notes',
    text: 'notes',
    'input-sequence': 'notes',
    other: 'notes',
  },
  'notes',
);

/** A route names a catalog file. Nothing for an empty one. */
export function normalizeRoute(given: string | undefined): string | undefined {
  const route = given
    ?.trim()
    .toLowerCase()
    .replace(/[\s_]+/g, '-');
  if (!given || !route) return undefined;
  if (/^[a-z][a-z0-9-]{0,39}$/.test(route) && !route.endsWith('-rejected')) return route;
  return throwBadRequest(`"${cutText(given, 40)}" is no route name (lower-case letters, digits and "-", at most 40).`);
}

export function guessRoute(
  kind: SecretKind | GroupKind,
  text: string,
  groupKind?: GroupKind,
): (typeof secretRoutes)[number] {
  const route = usualRouteOf(kind);
  if (route === 'payment' || groupKind === 'card') return 'payment';
  if (serverWords.test(text)) return 'servers';
  return route === 'notes' && groupKind === 'login' ? 'logins' : route;
}

export function effectiveRoute(entry: ListedSecret | GroupRow): string {
  const groupKind = 'groupId' in entry ? undefined : entry.kind;
  return entry.route ?? guessRoute(entry.kind, `${entry.label} ${entry.description ?? ''}`, groupKind);
}

export function normalizeTags(given: readonly unknown[]): string[] {
  const tags = new Map<string, string>();
  for (const entry of given) {
    // Catalog files and exports put ";" between tags.
    const tag = oneLine(String(entry ?? '')).replaceAll(';', ',');
    if (tag.length > maxTagChars) throwBadRequest('A tag has at most 120 characters.');
    if (tag && !tags.has(tag.toLowerCase())) tags.set(tag.toLowerCase(), tag);
  }
  if (tags.size > maxTags) throwBadRequest('An entry has at most 12 tags.');
  return [...tags.values()];
}
