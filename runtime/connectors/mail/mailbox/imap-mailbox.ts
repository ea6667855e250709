import { SerialQueue } from '../../../../common/serial-queue.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { CommandResult } from '../imap/imap-command.ts';
import { ImapCommandError } from '../imap/imap-command-error.ts';
import { ImapConnection } from '../imap/imap-connection.ts';
import { type CommandPart, encodeFolderName, folderNameArg, imapString } from '../imap/imap-strings.ts';
import { imapLogin } from '../imap/login-guard.ts';
import { type FetchAttributes, fetchAttributes } from '../imap/response-values.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';
import { withSent } from '../wire/mail-transport-error.ts';
import { MailError } from './mail-error.ts';
import { type FolderRole, findFolder, listFolders, type MailFolder, readFolders } from './mail-folders.ts';
import { codeNumber, mailId, parseMailId, responseCode } from './mail-id.ts';

interface MailboxSessionOptions {
  sockets?: MailSockets;
  timeoutMs?: number;
}

/** A message in the folder that is selected. */
export interface MessageRef {
  folder: MailFolder;
  uidValidity: number;
  uid: number;
}

interface Selection {
  connection: ImapConnection;
  wire: string;
  uidValidity: number;
}

const maxFolderName = 200;

/** A mailbox as the mail tools use it. A dropped connection is opened again by the next operation. */
export class ImapMailbox {
  readonly #queue = new SerialQueue();
  #connection?: ImapConnection;
  #opening?: Promise<ImapConnection>;
  #folders?: MailFolder[];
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

  get caps(): ReadonlySet<string> {
    return this.#connection?.caps ?? new Set();
  }

  /** Work that needs a folder to stay selected runs alone. */
  exclusive<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#queue.run(work);
  }

  /** For commands that need no folder. */
  async run(parts: CommandPart[]): Promise<CommandResult> {
    return saidNo((await this.imap()).command(parts));
  }

  async folders(refresh = false): Promise<MailFolder[]> {
    if (refresh || !this.#folders) this.#folders = readFolders(await asked(listFolders(await this.imap())));
    return this.#folders;
  }

  async special(role: FolderRole): Promise<MailFolder | undefined> {
    return (await this.folders()).find(({ use, selectable }) => use === role && selectable);
  }

  async folder(name: string): Promise<MailFolder> {
    const found = findFolder(await this.folders(), name);
    if (found) return found;
    throw new MailError(`There is no folder "${name.trim().slice(0, 80)}" – call folders for the list.`);
  }

  /** Gives the folder's UIDVALIDITY. */
  async select({ wire }: MailFolder): Promise<number> {
    const connection = await this.imap();
    const selected = this.#selected;
    if (selected?.connection === connection && selected.wire === wire) return selected.uidValidity;
    this.#selected = undefined;
    try {
      const result = await asked(connection.command(['SELECT', imapString(wire)]));
      const uidValidity = codeNumber(result, 'UIDVALIDITY') ?? 0;
      this.#selected = { connection, wire, uidValidity };
      return uidValidity;
    } catch (error) {
      if (error instanceof MailError) this.#folders = undefined;
      throw error;
    }
  }

  /** Finds the message's folder and selects it. */
  async locate(id: string): Promise<MessageRef> {
    const { folder: name, uidValidity, uid } = parseMailId(id);
    const folder = await this.folder(name);
    if ((await this.select(folder)) !== uidValidity) {
      throw new MailError('This message id is out of date (the folder was rebuilt) – search again.');
    }
    return { folder, uidValidity, uid };
  }

  async searchUids(criteria: CommandPart[]): Promise<number[]> {
    // A search goes over the folder as this session knows it: what has come since the last command would be missing.
    await asked(this.#here(['NOOP']));
    const charset = criteria.some((part) => typeof part !== 'string') ? ['CHARSET UTF-8'] : [];
    const { untagged } = await asked(
      this.#here(['UID SEARCH', ...charset, ...(criteria.length > 0 ? criteria : ['ALL'])]),
    );
    return untagged
      .filter(({ type }) => type === 'SEARCH')
      .flatMap(({ values }) => values.map(Number))
      .filter((uid) => Number.isInteger(uid) && uid > 0);
  }

  async fetch(uids: readonly number[], items: string): Promise<Map<number, FetchAttributes>> {
    const found = new Map<number, FetchAttributes>();
    if (uids.length === 0) return found;
    const { untagged } = await asked(this.#here([`UID FETCH ${uids.join(',')} (UID ${items})`]));
    for (const { type, values } of untagged) {
      if (type !== 'FETCH') continue;
      const attributes = fetchAttributes(values);
      const uid = Number(attributes.get('UID'));
      // A flag that changes meanwhile is told in an answer of its own.
      if (uid) found.set(uid, new Map([...(found.get(uid) ?? []), ...attributes]));
    }
    return found;
  }

  /** Gives the new message's id, if the server tells it. */
  async append({ wire, name }: MailFolder, message: Buffer, flags: readonly string[]): Promise<string | undefined> {
    if (this.#selected?.wire === wire) this.#selected = undefined;
    const result = await this.run(['APPEND', imapString(wire), `(${flags.join(' ')})`, message]);
    const [, uidValidity, uid] = /^\S+ (\d+) (\d+)$/.exec(responseCode(result, 'APPENDUID') ?? '') ?? [];
    return uidValidity && uid ? mailId(name, uidValidity, uid) : undefined;
  }

  async store({ uid }: MessageRef, sign: '+' | '-', flags: string[]): Promise<void> {
    await this.#here([`UID STORE ${uid} ${sign}FLAGS.SILENT (${flags.join(' ')})`]);
  }

  /** Gives the message's id in its new folder, if the server tells it. */
  async move(message: MessageRef, to: MailFolder): Promise<string | undefined> {
    const { folder, uidValidity, uid } = message;
    if (to.wire === folder.wire) return mailId(folder.name, uidValidity, uid);
    const canMove = (await this.imap()).has('MOVE');
    const result = await this.#here([`UID ${canMove ? 'MOVE' : 'COPY'} ${uid}`, imapString(to.wire)]);
    if (!canMove) {
      await this.expunge(message).catch((error) => {
        if (!(error instanceof MailError)) throw withSent(error, true);
        throw new MailError(`The message is in ${to.name} now, but also still in ${folder.name}: ${error.message}`);
      });
    }
    const [, newValidity, newUid] = /^\S+ (\d+) \S+ (\d+)$/.exec(responseCode(result, 'COPYUID') ?? '') ?? [];
    return newValidity && newUid ? mailId(to.name, newValidity, newUid) : undefined;
  }

  /** False when the message is only marked, because the server could not remove it alone. */
  async expunge(message: MessageRef): Promise<boolean> {
    await this.store(message, '+', ['\\Deleted']);
    if (!(await this.imap()).has('UIDPLUS')) return false;
    await this.#here([`UID EXPUNGE ${message.uid}`]);
    return true;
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
