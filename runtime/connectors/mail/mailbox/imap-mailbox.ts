import { Held } from '../../../../common/held.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { CommandResult } from '../imap/imap-command.ts';
import { ImapCommandError } from '../imap/imap-command-error.ts';
import { ImapConnection } from '../imap/imap-connection.ts';
import { type CommandPart, encodeFolderName, folderNameArg, imapString } from '../imap/imap-strings.ts';
import { imapLogin } from '../imap/login-guard.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';
import { withSent } from '../wire/mail-transport-error.ts';
import { type FoundLetter, findLetters, readLetters } from './found-letters.ts';
import { MailError } from './mail-error.ts';
import {
  type FolderRole,
  type FolderWish,
  listFolders,
  type MailFolder,
  readFolders,
  wishedFolder,
  withRole,
} from './mail-folders.ts';
import { codeNumber, mailId, parseMailId, responseCode } from './mail-id.ts';

interface MailboxSessionOptions {
  sockets?: MailSockets;
  timeoutMs?: number;
}

/** A message that was there a moment ago, in the folder that is selected. */
export interface MessageRef {
  folder: MailFolder;
  uidValidity: number;
  uid: number;
}

interface OpenFolder {
  folder: MailFolder;
  uidValidity: number;
}

interface Selection {
  connection: ImapConnection;
  wire: string;
  uidValidity: number;
}

const maxFolderName = 200;
const goneText = 'That message is gone (moved or deleted) – search again.';

/**
 * A mailbox as the mail tools use it. A dropped connection is opened again by the next operation. A server shows a folder
 * as it was at the last command, so whoever searches, reads or changes there comes in through `#enter`.
 */
export class ImapMailbox {
  readonly #queue = new SerialQueue();
  readonly #folders = new Held(async () => readFolders(await asked(listFolders(await this.imap()))), {
    told: 'nobody tells',
    maxAgeMs: hourMs,
    now: Date.now,
  });
  /** Of the selected folder. */
  readonly #letters = { command: (parts: CommandPart[]) => asked(this.#here(parts)) };
  #connection?: ImapConnection;
  #opening?: Promise<ImapConnection>;
  #selected?: Selection;
  #closed = false;

  constructor(
    private readonly target: MailTarget,
    private readonly options: MailboxSessionOptions = {},
  ) {}

  /** The open connection, logged in. All who ask while it opens share one. */
  async imap(): Promise<ImapConnection> {
    if (this.#closed) throw new McpTransportError('The mail connection was closed.');
    if (this.#connection?.isOpen) return this.#connection;
    this.#opening ??= this.#open().finally(() => (this.#opening = undefined));
    return this.#opening;
  }

  /** Work that needs a folder to stay selected runs alone. */
  exclusive<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#queue.run(work);
  }

  /** For commands that need no folder. */
  async run(parts: CommandPart[]): Promise<CommandResult> {
    return saidNo((await this.imap()).command(parts));
  }

  folders(refresh = false): Promise<MailFolder[]> {
    return refresh ? this.#folders.anew() : this.#folders.get();
  }

  special(role: FolderRole): Promise<MailFolder | undefined> {
    return this.#folders.find((folders) => withRole(folders, role));
  }

  /** How agents name a message here. A folder may be called "todo: tax", so what stands before a colon is no mailbox yet. */
  idOf(folder: string, uidValidity: number | string, uid: number | string): string {
    return `${this.target.id}:${mailId(folder, uidValidity, uid)}`;
  }

  /** Finds a message that is still there, and selects its folder. */
  async locate(id: string): Promise<MessageRef> {
    const { mailbox = this.target.id, folder: name, uidValidity, uid } = parseMailId(id);
    if (mailbox !== this.target.id)
      throw new MailError(
        `That message is in another mailbox: as long as that is connected, app.${mailbox}.read reads it, and its other tools act on it.`,
      );
    const look = async () => {
      const open = await this.#enter(name);
      if (open.uidValidity !== uidValidity)
        return 'This message id is out of date (the folder was rebuilt) – search again.';
      return (await this.fetch([uid], 'FLAGS')).has(uid) ? { ...open, uid } : goneText;
    };
    let found = await look();
    if (typeof found === 'string') {
      // Some servers tell of changes only when the folder is opened anew.
      this.#selected = undefined;
      found = await look();
    }
    if (typeof found === 'string') throw new MailError(found);
    return found;
  }

  async search(where: FolderWish, criteria: CommandPart[]): Promise<OpenFolder & { uids: number[] }> {
    const open = await this.#enter(where);
    return { ...open, uids: await findLetters(this.#letters, criteria) };
  }

  /** Of messages that `locate` or `search` has just found. */
  fetch(uids: readonly number[], items: string): Promise<Map<number, FoundLetter>> {
    return readLetters(this.#letters, uids, items);
  }

  /** Gives the new message's id, if the server tells it. */
  async append({ wire, name }: MailFolder, message: Buffer, flags: readonly string[]): Promise<string | undefined> {
    const connection = await this.imap();
    const result = await saidNo(
      connection.command(['APPEND', imapString(wire), `(${flags.join(' ')})`, message]).catch((error) => {
        const isFull = error instanceof ImapCommandError && error.hasCode('OVERQUOTA');
        if (isFull && !connection.has('QUOTA')) this.target.full?.set('The mailbox is full.');
        throw error;
      }),
    );
    if (!connection.has('QUOTA')) this.target.full?.set(undefined);
    const [, uidValidity, uid] = /^\S+ (\d+) (\d+)$/.exec(responseCode(result, 'APPENDUID') ?? '') ?? [];
    return uidValidity && uid ? this.idOf(name, uidValidity, uid) : undefined;
  }

  /** Adds flags to a message or takes them off. */
  async store(id: string, sign: '+' | '-', flags: string[]): Promise<void> {
    await this.#flag(await this.locate(id), sign, flags);
  }

  /** Gives the message's folder, and its id there if the server tells it. */
  async move(id: string, where: FolderWish): Promise<{ folder: MailFolder; id?: string }> {
    const message = await this.locate(id);
    const { uid, uidValidity, folder: from } = message;
    const canMove = (await this.imap()).has('MOVE');
    const { folder, result } = await this.#inFolder(where, async (to) => {
      if (!to.selectable) throw new MailError(`${to.name} cannot hold messages.`);
      if (to.wire === from.wire) return { folder: to };
      const command = [`UID ${canMove ? 'MOVE' : 'COPY'} ${uid}`, imapString(to.wire)];
      return { folder: to, result: await this.#here(command) };
    });
    if (!result) return { folder, id: this.idOf(folder.name, uidValidity, uid) };

    const [, newValidity, newUid] = /^\S+ (\d+) \S+ (\d+)$/.exec(responseCode(result, 'COPYUID') ?? '') ?? [];
    // "OK" is also the answer where there was nothing left to move.
    const isThere =
      newUid !== undefined ||
      (canMove
        ? result.untagged.some(({ type }) => type === 'EXPUNGE' || type === 'VANISHED')
        : (await this.fetch([uid], 'FLAGS')).has(uid));
    if (!isThere) throw new MailError(goneText);
    if (!canMove) {
      await this.#remove(message).catch((error) => {
        if (!(error instanceof MailError)) throw withSent(error, true);
        throw new MailError(`The message is in ${folder.name} now, but also still in ${from.name}: ${error.message}`);
      });
    }
    return { folder, id: newValidity && newUid ? this.idOf(folder.name, newValidity, newUid) : undefined };
  }

  /** False when the message is only marked, because the server could not remove it alone. */
  async expunge(id: string): Promise<boolean> {
    return this.#remove(await this.locate(id));
  }

  /** "/" in the name puts the folder into another. */
  async create(name: string): Promise<MailFolder> {
    const folders = await this.folders();
    const delimiter = folders.find((folder) => folder.delimiter)?.delimiter ?? '/';
    const wanted = name
      .trim()
      .replace(/[\r\n]/g, '')
      .replaceAll('/', delimiter);
    if (!wanted || wanted.length > maxFolderName) throw new MailError('Give the folder a name (up to 200 characters).');
    const named = (list: MailFolder[], ...names: string[]) =>
      list.find((folder) => names.some((text) => text.toLowerCase() === folder.name.toLowerCase()));
    if (named(folders, wanted)) throw new MailError(`The folder "${wanted}" exists already.`);

    // Some servers keep every folder inside the inbox.
    const inInbox = `INBOX.${wanted}`;
    const make = (text: string) => this.run(['CREATE', folderNameArg(text)]);
    await make(wanted).catch((error) => {
      if (error instanceof MailError && delimiter === '.' && !/^inbox\./i.test(wanted)) return make(inInbox);
      throw error;
    });
    const made = named(await this.folders(true), wanted, inInbox);
    return made ?? { name: wanted, wire: encodeFolderName(wanted), delimiter, selectable: true };
  }

  async close(): Promise<void> {
    this.#closed = true;
    await this.#connection?.logout();
  }

  async #open(): Promise<ImapConnection> {
    const connection = await ImapConnection.open(this.target.imap, this.options);
    try {
      await imapLogin(connection, this.target);
      if (this.#closed) throw new McpTransportError('The mail connection was closed.');
    } catch (error) {
      connection.destroy();
      throw error;
    }
    this.#connection = connection;
    return connection;
  }

  /** Selects the folder, or has the server say what has changed there since. */
  #enter(where: FolderWish): Promise<OpenFolder> {
    return this.#inFolder(where, async (folder) => {
      const selected = this.#selected;
      if (selected?.connection === (await this.imap()) && selected.wire === folder.wire) {
        const isOpen = await this.#here(['NOOP']).then(
          () => true,
          () => false,
        );
        if (isOpen) return { folder, uidValidity: selected.uidValidity };
      }
      this.#selected = undefined;
      const connection = await this.imap();
      const result = await asked(connection.command(['SELECT', imapString(folder.wire)]));
      const uidValidity = codeNumber(result, 'UIDVALIDITY') ?? 0;
      this.#selected = { connection, wire: folder.wire, uidValidity };
      return { folder, uidValidity };
    });
  }

  /** Once more with the folders as they are now, where the known ones do not hold it or the server says no. */
  #inFolder<Result>(where: FolderWish, work: (folder: MailFolder) => Promise<Result>): Promise<Result> {
    return this.#folders.use(
      (folders) => work(wishedFolder(folders, where)),
      (error) => error instanceof MailError,
    );
  }

  async #flag({ uid }: MessageRef, sign: '+' | '-', flags: string[]): Promise<void> {
    await this.#here([`UID STORE ${uid} ${sign}FLAGS.SILENT (${flags.join(' ')})`]);
  }

  async #remove(message: MessageRef): Promise<boolean> {
    await this.#flag(message, '+', ['\\Deleted']);
    if (!(await this.imap()).has('UIDPLUS')) return false;
    await this.#here([`UID EXPUNGE ${message.uid}`]);
    return true;
  }

  /** A command for the selected folder: never on a newer connection, where another one or none is. */
  async #here(parts: CommandPart[]): Promise<CommandResult> {
    const { connection } = this.#selected ?? {};
    if (!connection) throw new McpTransportError('The mail connection was closed.');
    return saidNo(connection.command(parts));
  }
}

/** A question changes nothing, so whoever failed to ask may do so again. */
async function asked<Result>(answer: Promise<Result>): Promise<Result> {
  try {
    return await saidNo(answer);
  } catch (error) {
    throw withSent(error, false);
  }
}

async function saidNo<Result>(answer: Promise<Result>): Promise<Result> {
  try {
    return await answer;
  } catch (error) {
    throw error instanceof ImapCommandError ? new MailError(`The mail server said no: ${error.message}`) : error;
  }
}
