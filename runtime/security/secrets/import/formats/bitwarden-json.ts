import type { JsonObject } from '../../../../../common/json.ts';
import { asObject, asObjects } from '../../../../../common/json.ts';
import type { CardItem, LoginItem, ReadEntry } from './import-item.ts';
import { cleanCell, importRowLimit, skippedEntry } from './import-item.ts';

const skipReasons = new Map<unknown, string>([
  [1, 'a login without a password'],
  [2, 'a secure note'],
  [3, 'a card without a number'],
  [4, 'an identity'],
]);

export function readBitwardenJson(file: JsonObject, items: readonly unknown[]): ReadEntry[] {
  const folders = new Map(asObjects(file.folders).map(({ id, name }) => [id, cleanCell(name)]));
  return items.map((given, index) => {
    const item = asObject(given);
    const name = cleanCell(item.name);
    const skip = (reason: string) => skippedEntry(name ?? 'unnamed item', reason);
    if (index >= importRowLimit) return skip(`the file has more than ${importRowLimit} entries`);
    const read = item.type === 1 ? readLogin(asObject(item.login)) : item.type === 3 && readCard(asObject(item.card));
    if (!read) return skip(skipReasons.get(item.type) ?? 'an item of an unknown type');
    const leftOut = [
      ...(read.leftOut ?? []),
      ...ifAny(item.fields, 'its custom fields'),
      ...ifAny(item.passwordHistory, 'its earlier passwords'),
      ...ifAny(item.attachments, 'its attachments'),
    ];
    return { ...read, name, notes: cleanCell(item.notes), folder: folders.get(item.folderId), leftOut };
  });
}

function readLogin({ password, username, totp, uris, fido2Credentials }: JsonObject): LoginItem | undefined {
  if (typeof password !== 'string' || !password) return undefined;
  const [url, ...moreUrls] = asObjects(uris).flatMap(({ uri }) => cleanCell(uri) ?? []);
  const leftOut = [...ifAny(moreUrls, 'its further addresses'), ...ifAny(fido2Credentials, 'its passkey')];
  return { type: 'login', password, url, username: cleanCell(username), totp: cleanCell(totp), leftOut };
}

function readCard(card: JsonObject): CardItem | undefined {
  const [number, holder, cvc] = [card.number, card.cardholderName, card.code].map(cleanCell);
  if (!number) return undefined;
  const [month, year] = [card.expMonth, card.expYear].map((part) => cleanCell(String(part ?? '')));
  const expiry = month && year ? `${month.padStart(2, '0')}/${year.slice(-2)}` : undefined;
  return { type: 'card', number, holder, cvc, expiry, leftOut: !expiry && (month || year) ? ['its expiry'] : [] };
}

function ifAny(list: unknown, what: string): string[] {
  return Array.isArray(list) && list.length > 0 ? [what] : [];
}
