import { attempt } from '../../../../../common/attempt.ts';
import { throwBadRequest } from '../../../../../common/errors.ts';
import { secretKinds } from '../../../../../common/records/secret.ts';
import { cutText, firstChars } from '../../../../../common/text/cut-text.ts';
import { normalizeRoute } from '../../vault/filing.ts';
import { importedAddress } from './fit-item.ts';
import { passwordExportFormat } from './format-names.ts';
import { checkEntryCount, cleanCell, type ImportItem, type ReadEntry, skippedEntry } from './import-item.ts';

/** KeePassXC exports what the person deleted along with the rest. */
const recycleBin = /^[^/]*\/(?:Recycle Bin|Papierkorb|Corbeille|Papelera(?: de reciclaje)?|Cestino)(?:\/|$)/i;

const delimiters = [',', ';', '\t'];

/** The header names of each column, the best first. */
const importColumnAliases = {
  name: 'name|title|account|item name|entry',
  url: 'url|login_uri|uri|website|web site|login url|origin|origin_url|urls|hostname|site',
  username: 'username|login_username|user name|login|login name|user|email|e-mail|username1',
  password: 'password|login_password|pass|passwort|kennwort',
  totp: 'totp|login_totp|otpauth|otp|otpsecret|otp secret|otpurl|one-time password|2fa|mfa',
  notes: 'note|notes|extra|comment|comments|notiz|notizen',
  folder: 'folder|group|grouping|category|vault|collection',
  type: 'type|item type',
  kind: 'kind',
  description: 'description',
  tags: 'tags',
  route: 'route',
  number: 'number',
  expiry: 'expiry',
  cvc: 'cvc',
  holder: 'holder',
};

/** A manager's own bookkeeping: nothing that the person wrote is lost with it. */
const bookkeeping =
  /^(?:icon|last modified|created|fav|favorite|reprompt|archived|guid|httprealm|formactionorigin|time(?:created|lastused|passwordchanged)|(?:create|modify)time)$/;

/** One row, which knows the cells that nobody has taken from it. */
class CsvRow {
  readonly #taken = new Set<number>();

  constructor(
    private readonly header: readonly string[],
    private readonly cells: readonly string[],
  ) {}

  take(column: Column): string | undefined {
    return cleanCell(this.#cell(column));
  }

  /** Blanks at the ends of a password belong to it. */
  takePassword(): string | undefined {
    const password = this.#cell('password')?.replaceAll('\0', '');
    return password?.trim() ? password : undefined;
  }

  untaken(): string[] {
    const names = this.cells.flatMap((cell, position) => {
      const name = this.header[position];
      if (this.#taken.has(position) || !cleanCell(cell) || isBookkeeping(name ?? '')) return [];
      return name ? `its column "${cutText(name, 40)}"` : 'a cell without a column';
    });
    return [...new Set(names)].slice(0, 5);
  }

  #cell(column: Column): string | undefined {
    const position = columnPosition(this.header, column);
    this.#taken.add(position);
    return this.cells[position];
  }
}

export function readPasswordCsv(text: string, fileName?: string): { format: string; entries: ReadEntry[] } {
  const { rows, isCutOff } = readCsvRows(text);
  const header = headerNames(rows.shift() ?? throwBadRequest('The file is empty.'));
  if (columnPosition(header, 'password') < 0) {
    throwBadRequest('No password column found. Export the passwords as CSV (or Bitwarden JSON) and choose that file.');
  }
  checkEntryCount(rows.length);
  const format = passwordExportFormat(header, fileName);
  const whole = isCutOff ? rows.slice(0, -1) : rows;
  const entries = whole.map((cells, index) => {
    const row = new CsvRow(header, cells);
    const item = readRow(row, format);
    if (typeof item !== 'string') return { ...item, leftOut: [...(item.leftOut ?? []), ...row.untaken()] };
    const name = row.take('name') ?? importedAddress(row.take('url')) ?? row.take('username');
    return skippedEntry(name ?? `row ${index + 2}`, item);
  });
  if (isCutOff) entries.push(skippedEntry(`row ${rows.length + 1}`, 'a quote is never closed'));
  return { format, entries };
}

/** The row's item, or why it has none. */
function readRow(row: CsvRow, format: string): ImportItem | string {
  const [name, type, kindName] = [row.take('name'), row.take('type'), row.take('kind')?.toLowerCase()];
  const facts = { name, ...extrasOf(row) };
  const number = kindName === 'card' && row.take('number');
  if (number) {
    const [holder, expiry, cvc] = [row.take('holder'), row.take('expiry'), row.take('cvc')];
    return { type: 'card', ...facts, number, holder, expiry, cvc, notes: row.take('notes') };
  }

  const password = row.takePassword();
  const [url, ...moreUrls] = row.take('url')?.split(/,\s*(?=[a-z]+:\/\/)/i) ?? [];
  const place = { url, leftOut: moreUrls.length > 0 ? ['its further addresses'] : [] };
  const kind = secretKinds.find((known) => known === kindName);
  if (kind) {
    if (!name) return 'a single secret without a name';
    return password ? { type: 'value', ...facts, ...place, name, kind, value: password } : 'the value is empty';
  }

  if (type && !/^(?:login|1|password)$/i.test(type)) return `its type is "${firstChars(type, 40)}", not a login`;
  if (!password) return 'the password is empty';
  const [username, totp, notes, folder] = [
    row.take('username'),
    row.take('totp'),
    row.take('notes'),
    row.take('folder'),
  ];
  if (format === 'KeePass' && recycleBin.test(folder ?? '')) return 'it is in the recycle bin';
  return { type: 'login', ...facts, ...place, password, username, totp, notes, folder };
}

function extrasOf(row: CsvRow) {
  const given = row.take('route')?.toLowerCase();
  const route = attempt(() => normalizeRoute(given)) === given ? given : undefined;
  const tags = row
    .take('tags')
    ?.split(';')
    .flatMap((tag) => tag.trim() || []);
  return { description: row.take('description'), tags, route, shortened: route !== given };
}

/** `isCutOff`: the last row ends inside quotes, so it may have swallowed the rows after it. */
function readCsvRows(file: string): { rows: string[][]; isCutOff: boolean } {
  const text = file.replace(/^\uFEFF/, '');
  const delimiter = delimiterOf(text);
  const rows: string[][] = [];
  let row: string[] = [];
  let field = '';
  let isBlank = true;
  let isQuoted = false;
  const endField = () => {
    row.push(field);
    [field, isBlank] = ['', true];
  };
  const endRow = () => {
    const counts = row.length > 0 || !isBlank;
    endField();
    if (counts) rows.push(row);
    row = [];
  };
  const add = (char: string) => {
    field += char;
    isBlank &&= !char.trim();
  };
  for (let at = 0; at < text.length; at++) {
    const char = text.charAt(at);
    if (isQuoted) {
      if (char !== '"') add(char);
      else if (text[at + 1] === '"') add(text.charAt(++at));
      else isQuoted = false;
    } else if (char === '"' && isBlank) [field, isQuoted] = ['', true];
    else if (char === delimiter) endField();
    else if (char === '\n' || char === '\r') endRow();
    else add(char);
  }
  endRow();
  return { rows, isCutOff: isQuoted };
}

function delimiterOf(text: string): string | undefined {
  const [firstLine = ''] = text.replace(/"[^"]*"/g, '').split(/[\r\n]/, 1);
  const count = (delimiter: string) => firstLine.split(delimiter).length;
  return delimiters.toSorted((a, b) => count(b) - count(a))[0];
}

type Column = keyof typeof importColumnAliases;

function isBookkeeping(headerName: string): boolean {
  return bookkeeping.test(headerName);
}

function headerNames(cells: readonly string[]): string[] {
  return cells.map((cell) => cell.trim().toLowerCase().replace(/^"|"$/g, ''));
}

/** -1 when the header lacks the column. */
function columnPosition(header: readonly string[], column: Column): number {
  const name = importColumnAliases[column].split('|').find((alias) => header.includes(alias));
  return name === undefined ? -1 : header.indexOf(name);
}
