import type { CommandResult } from '../imap/imap-command.ts';
import type { CommandPart } from '../imap/imap-strings.ts';
import type { ImapValue } from '../imap/parse-list.ts';
import { flagList, imapBytes, imapText, listOf } from '../imap/response-values.ts';

// The one door to the letters on a mail server. The mail tools and the watch for new mail have a connection each, and both
// come through here: nothing else makes a `FoundLetter`, and agents hear of no other. What is to hold for all letters, such
// as which of them agents never see, belongs into both functions: a search tells of a letter too, by its count alone.

/** A connection with a folder open. */
interface LetterSource {
  command(parts: CommandPart[]): Promise<CommandResult>;
}

/** The UIDs of the letters that match, the oldest first. */
export async function findLetters(source: LetterSource, criteria: CommandPart[]): Promise<number[]> {
  const charset = criteria.some((part) => typeof part !== 'string') ? ['CHARSET UTF-8'] : [];
  const { untagged } = await source.command(['UID SEARCH', ...charset, ...(criteria.length > 0 ? criteria : ['ALL'])]);
  return untagged
    .flatMap(({ type, values }) => (type === 'SEARCH' ? values.map(Number) : []))
    .filter((uid) => Number.isInteger(uid) && uid > 0)
    .sort((a, b) => a - b);
}

/** Those of these UIDs, or at these places of the folder, that are still there: by UID, the oldest first. */
export async function readLetters(
  source: LetterSource,
  which: readonly number[] | { first: number; last: number },
  items: string,
): Promise<Map<number, FoundLetter>> {
  if ('length' in which && which.length === 0) return new Map();
  const fetch = 'first' in which ? `FETCH ${which.first}:${which.last}` : `UID FETCH ${which.join(',')}`;
  const { untagged } = await source.command([`${fetch} (UID ${items})`]);
  const found = new Map<number, FoundLetter>();
  const places = new Map<number, number>();
  for (const { type, num = 0, values } of untagged) {
    // Those behind it move up.
    if (type === 'EXPUNGE') places.clear();
    if (type !== 'FETCH') continue;
    const told = valuesByName(values);
    const uid = Number(told.get('UID')) || places.get(num);
    if (!uid) continue;
    places.set(num, uid);
    // A flag that changes meanwhile is told in an answer of its own, perhaps without the UID.
    const letter = new FoundLetter(uid, told);
    found.set(uid, found.get(uid)?.with(letter) ?? letter);
  }
  return new Map([...found].sort(([a], [b]) => a - b));
}

/** What the server told of a letter. */
class FoundLetter {
  readonly #told: ReadonlyMap<string, ImapValue>;

  constructor(
    readonly uid: number,
    told: ReadonlyMap<string, ImapValue>,
  ) {
    this.#told = told;
  }

  get envelope(): Envelope {
    const [date, subject, from, , , to, cc, bcc, , messageId] = listOf(this.#told.get('ENVELOPE'));
    return {
      date: imapText(date),
      subject: imapText(subject),
      from: addresses(from),
      to: addresses(to),
      cc: addresses(cc),
      bcc: addresses(bcc),
      messageId: imapText(messageId),
    };
  }

  /** When it came into the folder, as the server writes it. */
  get arrival(): string | undefined {
    return imapText(this.#told.get('INTERNALDATE'));
  }

  /** In bytes; NaN when the server does not say. */
  get size(): number {
    return Number(this.#told.get('RFC822.SIZE'));
  }

  get structure(): ImapValue | undefined {
    return this.#told.get('BODYSTRUCTURE');
  }

  /** The header fields that were asked for by name. */
  get headerFields(): Buffer {
    const [, fields] = [...this.#told].find(([name]) => name.startsWith('BODY[HEADER')) ?? [];
    return imapBytes(fields);
  }

  /** False when only a change of its flags was told. */
  get hasEnvelope(): boolean {
    return this.#told.has('ENVELOPE');
  }

  /** As marked here or by another program. */
  is(flag: 'seen' | 'flagged' | 'answered'): boolean {
    return flagList(this.#told.get('FLAGS')).some((name) => name.toLowerCase() === `\\${flag}`);
  }

  /** What was asked for of a section, or of the whole letter. */
  bytes(section = ''): Buffer {
    return imapBytes(this.#told.get(`BODY[${section}]`));
  }

  /** Together with what was told later. */
  with(later: FoundLetter): FoundLetter {
    return new FoundLetter(this.uid, new Map([...this.#told, ...later.#told]));
  }
}

// Not the class itself: nobody else makes one.
export type { FoundLetter };

export interface Envelope {
  date?: string;
  subject?: string;
  from: EnvelopeAddress[];
  to: EnvelopeAddress[];
  cc: EnvelopeAddress[];
  bcc: EnvelopeAddress[];
  messageId?: string;
}

interface EnvelopeAddress {
  /** As the server sent it: its encoded words are not read yet. */
  name?: string;
  address: string;
}

function addresses(value: ImapValue | undefined): EnvelopeAddress[] {
  return listOf(value).flatMap((entry) => {
    const [name, , mailbox, host] = listOf(entry).map(imapText);
    return mailbox && host ? { ...(name && { name }), address: `${mailbox}@${host}` } : [];
  });
}

/** By name in capitals: what "BODY.PEEK[]<0.8192>" asked for stands under "BODY[]". */
function valuesByName([pairs]: readonly ImapValue[]): Map<string, ImapValue> {
  const list = listOf(pairs);
  const values = new Map<string, ImapValue>();
  for (let at = 0; at + 1 < list.length; at += 2) {
    const name = (imapText(list[at]) ?? '').toUpperCase();
    values.set(name.replace(/<\d+(\.\d+)?>$/, '').replace(/^BODY\.PEEK/, 'BODY'), list[at + 1] ?? null);
  }
  return values;
}
