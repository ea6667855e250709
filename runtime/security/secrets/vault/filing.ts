import { throwBadRequest } from '../../../../common/errors.ts';
import type { GroupKind, SecretKind, secretRoutes } from '../../../../common/records/secret.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import type { GroupRow, ListedSecret } from './secret-store.ts';

export const maxLabelChars = 120;
export const maxDescriptionChars = 4000;
export const maxTagChars = 120;
const maxTags = 12;

const serverWords =
  /\b(?:ssh|s?ftp|server|vps|hosting|database|postgres(?:ql)?|mysql|mariadb|mongo(?:db)?|redis|rdp|vpn|imap|smtp|router|nas)\b/i;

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
  if (kind === 'card' || groupKind === 'card') return 'payment';
  if (serverWords.test(text)) return 'servers';
  if (kind === 'api_key' || kind === 'token') return 'keys';
  return kind === 'password' || kind === 'totp' || groupKind === 'login' ? 'logins' : 'notes';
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
