import { fakeImap } from '../imap/fake-imap.test-support.ts';
import { fakeSmtp } from '../smtp/fake-smtp.test-support.ts';
import type { FakeLine } from '../wire/fake-mail-server.test-support.ts';

/** What befalls one exchange with a server. When "lost" or "silent" it did what it was asked, and no answer arrives. */
export type Fate = 'fine' | 'refused' | 'cut' | 'lost' | 'silent';

interface StoredMail {
  uid: number;
  raw: string;
  /** When it arrived, by the server's clock. */
  time: Date;
}

interface StoredFolder {
  name: string;
  role: string;
  mails: StoredMail[];
}

/** A mail provider with one mailbox, that does to each command what `fate` says. */
export class RandomPost {
  readonly delivered: { to: string[]; raw: string }[] = [];
  readonly inbox: StoredFolder = { name: 'INBOX', role: '', mails: [] };
  readonly sent: StoredFolder = { name: 'Sent', role: '\\Sent', mails: [] };
  #validity = 7;
  #uids = 0;
  #seconds = 0;
  readonly #selected = new Map<FakeLine, StoredFolder>();
  readonly #byUid = new Map<number, StoredMail>();

  constructor(private readonly fate: (command: string) => Fate) {}

  async open() {
    const smtp = await fakeSmtp({
      MAIL: () => this.#smtp('MAIL'),
      '.': (said) => this.#smtp('.', () => this.delivered.push(letterIn(said))),
    });
    const imap = await fakeImap({
      caps: 'IMAP4rev1 LITERAL+ IDLE UIDPLUS',
      on: (command, line) => this.#imap(command, line),
    });
    return { imap: imap.server, smtp: smtp.server };
  }

  receive(raw: string): void {
    this.#put(this.inbox, raw);
    for (const [line, folder] of this.#selected) {
      if (folder === this.inbox) line.send(`* ${folder.mails.length} EXISTS\r\n`);
    }
  }

  /** The provider counts all mails anew. */
  rebuild(): void {
    this.#validity++;
    for (const mail of this.inbox.mails) {
      mail.uid = ++this.#uids;
      this.#byUid.set(mail.uid, mail);
    }
    this.hangUp();
  }

  /** Also by a UID that it had before. */
  mailOf(uid: number): StoredMail | undefined {
    return this.#byUid.get(uid);
  }

  hangUp(): void {
    for (const line of this.#selected.keys()) line.socket.destroy();
    this.#selected.clear();
  }

  #put(folder: StoredFolder, raw: string): number {
    const time = new Date(Date.UTC(2026, 2, 2, 9) + ++this.#seconds * 1000);
    const mail = { uid: ++this.#uids, raw: raw.replaceAll('\r\n', '\n'), time };
    folder.mails.push(mail);
    this.#byUid.set(mail.uid, mail);
    return this.#uids;
  }

  #smtp(command: string, work = () => {}): string {
    const fate = this.fate(command);
    if (fate === 'refused') return '451 later';
    if (fate === 'cut') return 'close';
    work();
    if (fate === 'fine') return '250 ok';
    return fate === 'lost' ? 'close' : '';
  }

  #imap(command: string, line: FakeLine): string | undefined {
    const verb = command.replace('UID ', '').split(' ')[0] ?? '';
    const fate = this.fate(verb);
    const answer = fate === 'cut' ? '' : this.#carryOut(verb, command, line);
    if (fate === 'cut' || fate === 'lost') line.socket.destroy();
    return fate === 'fine' || fate === 'refused' ? answer : '';
  }

  #carryOut(verb: string, command: string, line: FakeLine): string | undefined {
    const folders = [this.inbox, this.sent];
    const named = (name = '') => folders.find((folder) => folder.name === name.replaceAll('"', ''));
    const mails = this.#selected.get(line)?.mails ?? [];
    const [, , third = ''] = command.split(' ');
    switch (verb) {
      case 'LIST':
        return `${folders.map(({ name, role }) => `* LIST (${role}) "/" "${name}"`).join('\n')}\n% OK`;
      case 'SELECT':
      case 'EXAMINE': {
        const folder = named(command.split(' ')[1]);
        if (!folder) return '% NO No such folder';
        this.#selected.set(line, folder);
        const codes = `* OK [UIDVALIDITY ${this.#validity}] x\n* OK [UIDNEXT ${this.#uids + 1}] x`;
        return `* ${folder.mails.length} EXISTS\n${codes}\n% OK`;
      }
      case 'APPEND': {
        const [, name, raw = ''] = /^APPEND (\S+) \(.*?\) (.*)$/s.exec(command) ?? [];
        const folder = named(name);
        if (!folder) return '% NO [TRYCREATE] No such folder';
        return `% OK [APPENDUID ${this.#validity} ${this.#put(folder, raw)}] x`;
      }
      case 'SEARCH':
        return `* SEARCH ${mails.flatMap((mail) => (isWanted(mail, command) ? mail.uid : [])).join(' ')}\n% OK`;
      case 'FETCH': {
        const wanted = third === '*' ? mails.slice(-1) : mails.filter(({ uid }) => third.split(',').includes(`${uid}`));
        return [...wanted.map((mail) => fetched(mail, mails.indexOf(mail) + 1, command)), '% OK'].join('\n');
      }
      default:
        return undefined;
    }
  }
}

/** What a connection that ends it with "." has just handed over. */
function letterIn(said: readonly string[]): { to: string[]; raw: string } {
  const start = said.findLastIndex((line) => line.startsWith('MAIL'));
  const data = said.indexOf('DATA', start);
  const to = said.slice(start, data).flatMap((line) => /^RCPT TO:<(.*)>/.exec(line)?.[1] ?? []);
  return { to, raw: said.slice(data + 1, -1).join('\n') };
}

function isWanted({ uid, raw, time }: StoredMail, search: string): boolean {
  const [, first] = / UID (\d+):\*/.exec(search) ?? [];
  const [, since] = / SINCE (\S+)/.exec(search) ?? [];
  const words = [...search.matchAll(/ (?:TO|HEADER \S+) "(.*?)"/g)].map(([, word = '']) => word);
  const isLate = !since || time.getTime() >= Date.parse(`${since} UTC`);
  return isLate && uid >= Number(first ?? 0) && words.every((word) => raw.includes(word));
}

function fetched({ uid, raw, time }: StoredMail, at: number, command: string): string {
  const header = (name: string) => new RegExp(`^${name}: (.*)$`, 'm').exec(raw)?.[1] ?? '';
  const [, name = '', host = ''] = /([^\s<@]+)@([^\s>]+)/.exec(header('From')) ?? [];
  const from = name ? `((NIL NIL "${name}" "${host}"))` : 'NIL';
  const envelope = `(NIL "${header('Subject')}" ${from} NIL NIL NIL NIL NIL NIL "${header('Message-ID')}")`;
  const date = `${time.getUTCDate()}-Mar-2026 ${time.toISOString().slice(11, 19)} +0000`;
  const size = raw.length + raw.split('\n').length - 1;
  const [, section = '', start = '0'] = /BODY\.PEEK(\[.*?\])(?:<(\d+))?/.exec(command) ?? [];
  // The first slice is always long enough.
  const body = section === '[]' && start === '0' ? `{${size}}\n${raw}` : '""';
  const facts = `UID ${uid} FLAGS () INTERNALDATE "${date}" RFC822.SIZE ${size} ENVELOPE ${envelope}`;
  return `* ${at} FETCH (${facts} BODY${section || '[]'} ${body})`;
}
