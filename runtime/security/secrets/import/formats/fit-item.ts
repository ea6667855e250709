import { maxFieldChars } from '../../../../../common/records/secret.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { maxLabelChars } from '../../vault/filing.ts';
import type { ImportItem } from './import-item.ts';

const maxUsernameChars = 320;
const maxFolderChars = 80;
const maxAddressChars = 300;

/** An address without its user name, query and fragment, any of which may hold a secret. */
export function importedAddress(text: string | undefined): string | undefined {
  if (!text || /\s/.test(text)) return undefined;
  const app = /^android:\/\/[^@]*@([\w.]+)/i.exec(text)?.[1];
  if (app) return firstChars(`android app ${app}`, maxAddressChars);
  const url = urlOf(text);
  if (!url || !/\.|^localhost$|^\[/.test(url.hostname)) return undefined;
  return firstChars(`${url.protocol}//${url.host}${url.pathname.replace(/^\/$/, '')}`, maxAddressChars);
}

/** Brings an item as the file has it within the vault's bounds, and notes on it whatever that costs. */
export function fitItem(whole: ImportItem): ImportItem {
  const item = { ...whole, leftOut: [...(whole.leftOut ?? [])] };
  const cut = (text: string | undefined, max: number, what?: string) => {
    if (text === undefined || text.length <= max) return text;
    if (what) item.leftOut.push(what);
    else item.shortened = true;
    return firstChars(text, max);
  };
  item.name = cut(item.name, maxLabelChars);
  item.folder = cut(item.folder, maxFolderChars);
  if (item.type === 'login') item.username = cut(item.username, maxUsernameChars, 'the end of its username');
  if (item.type !== 'value') item.notes = cut(item.notes, maxFieldChars, 'the end of its notes');

  item.url = importedAddress(whole.url);
  const url = whole.url === undefined ? undefined : urlOf(whole.url);
  if (whole.url && !item.url) item.leftOut.push('its address');
  else if (url?.password) item.leftOut.push('the password in its address');
  else if (url && (url.search || url.hash || url.href.length > maxAddressChars)) item.shortened = true;
  return item;
}

function urlOf(text: string): URL | undefined {
  return tryParseUrl(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `https://${text}`);
}
