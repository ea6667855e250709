/** The owner of the company as author, member and user. */
export const humanId = 'human';
/** The app itself as author of its own lines and changes. */
export const systemId = 'system';
/** The owner's entry in the people directory. */
export const ownerEntryId = 'owner';
export const companyRoomId = 'ch_default_company_room';

const alphabet = '0123456789abcdefghjkmnpqrstvwxyz';
const randomOnlyPrefixes = new Set('sp ag ch task sch kn acc sec br src area per cev cal call sgr spl'.split(' '));

/** A task named in free text, by id or by stamp. Global: use it with `matchAll` or `replace`. */
export const taskRefPattern =
  /\btask_[0-9a-z]{8,40}\b|(?<![\p{L}\p{N}_.])[1-9]\d{0,8}\.\d{1,9}\.[1-9]\d{0,14}(?!\w|\.\d)/gu;

/** Records that people and agents name get short random ids; all others sort by creation time as text. */
export function newId(prefix: string, at = Date.now()): string {
  return `${prefix}_${randomOnlyPrefixes.has(prefix) ? '' : timeSymbols(at)}${randomSymbols()}`;
}

export function randomSymbols(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => alphabet[byte % 32]).join('');
}

function timeSymbols(at: number): string {
  const digits = (Math.max(0, Math.floor(at)) % 32 ** 9).toString(32).padStart(9, '0');
  return Array.from(digits, (digit) => alphabet[Number.parseInt(digit, 32)]).join('');
}

/** When an id was made; nothing for one that carries no time. */
export function idTime(id: string): number | undefined {
  const symbols = new RegExp(`_([${alphabet}]{9})[${alphabet}]{8}$`).exec(id)?.[1];
  return symbols ? [...symbols].reduce((time, symbol) => time * 32 + alphabet.indexOf(symbol), 0) : undefined;
}

/** The shape of `newId` only: stamps and the fixed ids do not pass. */
export function isId(value: unknown, prefix?: string): value is string {
  if (typeof value !== 'string') return false;
  const found = /^([a-z]{2,4})_[0-9a-z]{8,40}$/.exec(value)?.[1];
  return found !== undefined && (prefix === undefined || found === prefix);
}

/** The id of a stored file: the SHA-256 of its content in lower-case hex. */
export function isFileId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

export function isPersonId(id: unknown): boolean {
  return isId(id, 'per');
}

export function isHumanId(id: unknown): boolean {
  return id === humanId || id === ownerEntryId || isPersonId(id);
}

/** Somebody else than the person whom this app is for. On a member's PC the company's owner is one of them. */
export function isOtherHuman(id: unknown): id is string {
  return id !== humanId && isHumanId(id);
}

export function isCompanyRoom(id: unknown): boolean {
  return id === companyRoomId;
}
