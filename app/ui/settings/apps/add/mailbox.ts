import type { EachField } from '../../../../../common/columns.ts';
import type {
  MailboxFieldOnPage,
  MailboxSettings,
  MailServer,
} from '../../../../../common/connectors/mailbox-settings.ts';
import {
  asObject,
  asText,
  isPlainObject,
  type JsonObject,
  ownValue,
  tryParseJson,
} from '../../../../../common/json.ts';
import type { ConnectedApp } from '../../../../../common/records/connected-app.ts';
import { secretHandle, secretIdOf } from '../../../../../common/secrets/secret-handles.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { freeName } from '../../../../../common/text/free-name.ts';
import { joinPcPath } from '../../../data/files/join-pc-path.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { changeSecretValue } from '../../../secrets/change-secret-value.ts';
import { showConnected } from './add-servers.ts';

/** As typed. */
export interface ServerFields {
  imapHost: string;
  imapPort: string;
  smtpHost: string;
  smtpPort: string;
}

export interface MailboxFields extends ServerFields {
  address: string;
  password: string;
  /** Empty: nobody. */
  agent: string;
}

/** The mailbox as it is written down, without its password. */
type MailboxEntry = Omit<EachField<Pick<MailboxSettings, MailboxFieldOnPage>>, 'password'>;

const starttlsPorts = [143, 587, 25, 2525];

/** Throws what is wrong. */
export function mailEntry({ password, agent: chosen, ...typed }: MailboxFields): MailboxEntry {
  const address = typed.address.trim();
  if (!/^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/.test(address)) throw new Error('Enter an email address like anna@example.com');
  if (!password) throw new Error('Enter the password');
  return { address, agent: chosen || false, ...mailServers(typed) };
}

/** Without any, the runtime finds them by the address. Throws what is wrong. */
export function mailServers({ imapHost, imapPort, smtpHost, smtpPort }: ServerFields) {
  const isNamed = [imapHost, imapPort, smtpHost, smtpPort].some((text) => text.trim());
  return {
    imap: isNamed ? mailServer(imapHost, imapPort, 993) : undefined,
    smtp: isNamed ? mailServer(smtpHost, smtpPort, 465) : undefined,
  };
}

function mailServer(typedHost: string, typedPort: string, usualPort: number): MailServer {
  const host = typedHost.trim();
  if (!host) throw new Error('Enter both servers, or leave them all empty');
  if (!/^[a-z\d.-]+$/i.test(host)) throw new Error('A server is a host name like imap.example.com');
  const port = Number(typedPort.trim() || usualPort);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new Error('A port is a number from 1 to 65535');
  return { host, port, tls: starttlsPorts.includes(port) ? 'starttls' : 'implicit' };
}

/** The password goes into the vault, and the file holds its handle. A file that cannot take it is refused before that. */
export async function addMailbox(mailbox: MailboxEntry, password: string): Promise<void> {
  const { address } = mailbox;
  const { mailboxes, put } = await openMailFile();
  await put(
    freeName(address, (name) => Object.hasOwn(mailboxes, name), { mark: ' ' }),
    { ...mailbox, password: await savePassword(address, password) },
  );
  showConnected();
}

export async function serversOf({ name }: ConnectedApp): Promise<ServerFields> {
  const { imap, smtp } = (await openMailbox(name)).mailbox;
  const [read, sent] = [asObject(imap), asObject(smtp)];
  const [imapHost, smtpHost] = [asText(read.host), asText(sent.host)];
  return { imapHost, imapPort: String(read.port ?? ''), smtpHost, smtpPort: String(sent.port ?? '') };
}

export const changeMailbox = {
  async servers({ name }: ConnectedApp, typed: ServerFields): Promise<void> {
    const { mailbox, put } = await openMailbox(name);
    const { imap, smtp, ...entry } = mailbox;
    const named = mailServers(typed);
    await put(name, { ...entry, imap: changedServer(imap, named.imap), smtp: changedServer(smtp, named.smtp) });
  },
  /** From now on new mail wakes this agent, or nobody. */
  async agent({ name }: ConnectedApp, agent: string): Promise<void> {
    const { mailbox, put } = await openMailbox(name);
    await put(name, { ...mailbox, agent: agent || false });
  },
  /** Into the same secret as before, if its entry names one. */
  async password({ id, name, transport, address }: ConnectedApp, value: string): Promise<void> {
    const { mailbox, put } = await openMailbox(name);
    const secretId = secretIdOf(asText(mailbox.password));
    // The new one is stored, whatever keeps the mailbox from being tried: its row says that.
    if (await changeSecretValue(secretId, value))
      await rpc.call('apps.reconnect', { id, name, transport }).catch(() => {});
    else await put(name, { ...mailbox, password: await savePassword(address, value) });
  },
};

/** What the file says of a server besides holds for that server alone. */
function changedServer(before: unknown, now: MailServer | undefined): unknown {
  const { host, port } = asObject(before);
  return now && host === now.host && port === now.port ? before : now;
}

/** Gives the new secret's handle. */
async function savePassword(address: string, value: string): Promise<string> {
  const label = cutText(address, 120);
  const description = `Password of the mailbox ${address} (Settings › Apps).`;
  return secretHandle((await rpc.call('secrets.save', { label, kind: 'password', value, description })).id);
}

async function openMailbox(name: string) {
  const { mailboxes, put } = await openMailFile();
  const mailbox = ownValue(mailboxes, name);
  if (!isPlainObject(mailbox)) throw new Error('This mailbox was removed meanwhile.');
  return { mailbox, put };
}

async function openMailFile() {
  const path = joinPcPath((await rpc.call('system.root')).path, 'connectors/mail.json');
  const { state, text = '', stamp } = await rpc.call('files.readPath', { path });
  if (state !== 'text' && state !== 'missing') throw new Error('mail.json cannot be read as text.');
  const { file, mailboxes } = readMailFile(text);
  const put = async (name: string, entry: JsonObject) => {
    const changed = { ...file, mailboxes: { ...mailboxes, [name]: entry } };
    await rpc.call('files.writePath', { path, text: `${JSON.stringify(changed, null, 2)}\n`, base: stamp });
  };
  return { mailboxes, put };
}

export function readMailFile(text: string): { file: JsonObject; mailboxes: JsonObject } {
  const file = tryParseJson(text.replace(/^\ufeff/, '').trim() || '{}');
  const broken = (what: string) => new Error(`${what}. Open it and fix it first.`);
  if (file === undefined) throw broken('mail.json is not valid JSON');
  if (!isPlainObject(file)) throw broken('mail.json must hold an object');
  const { mailboxes = {} } = file;
  if (!isPlainObject(mailboxes)) throw broken('"mailboxes" in mail.json must be an object');
  return { file, mailboxes };
}
