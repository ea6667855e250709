import { type EachField, eachField } from '../../../common/columns.ts';
import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import { OstrelError } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { secretHandle, secretHandleIds, secretHandlePattern } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type {
  Connector,
  HttpConnector,
  MailConnector,
  OwnFields,
  StdioConnector,
} from '../../storage/connectors/connector.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { ImapLoginGuard } from '../mail/imap/login-guard.ts';
import type { KeptValue, LetterNotInSent, MailMark, MailTarget, NewMailInfo } from '../mail/mail-target.ts';
import { contactStopPath } from '../mail/rules/contact-stops.ts';
import type { McpHttpTarget } from '../mcp/http/http-transport.ts';
import { McpTransportError } from '../mcp/mcp-errors.ts';
import type { AppSignIn } from '../sign-in/app-sign-in.ts';
import type { ConnectTarget } from './connect-connector.ts';

/** Where a connector leads, with its secrets in place. */
export async function buildTarget(connector: Connector, sources: TargetSources): Promise<ConnectTarget> {
  switch (connector.transport) {
    case 'http':
      return { kind: 'http', ...httpTarget(connector, sources) };
    case 'mail':
      return mailTarget(connector, sources);
    case 'stdio': {
      const { command, args, cwd, env = {} } = connector;
      const variables: [string, string][] = [];
      for (const [name, text] of Object.entries(env)) {
        variables.push([name, await resolveHandles(sources.secrets, text)]);
      }
      const own = { command, args, cwd, env: Object.fromEntries(variables) };
      return { kind: 'stdio', ...(own satisfies EachField<OwnFields<StdioConnector>>) };
    }
  }
}

export interface MailServers {
  imap: MailServer;
  smtp: MailServer;
  /** Where the provider wants another login than the address. */
  user?: string;
}

/** What a connector's entry leaves open, and a connection needs. */
export interface TargetSources {
  secrets: Pick<SecretVault, 'use' | 'redact'>;
  signIn: Pick<AppSignIn, 'authHeaders'>;
  paths: Pick<DataPaths, 'data' | 'workspace'>;
  /** False once the connector was edited or removed. */
  isCurrent(connector: Connector): boolean;
  /** The origin of a plain address on the home network that the person typed in. */
  home(connector: HttpConnector): string | undefined;
  mailServers(connector: MailConnector): Promise<MailServers>;
  /** Gives the mailbox's generation. */
  identify(connector: MailConnector, servers: MailServers): string;
  loginGuard(connector: MailConnector): ImapLoginGuard;
  /** A throw keeps the mail unreported, to be reported again. */
  onNewMail(id: string, info: NewMailInfo): void;
  /** The watch of a mailbox could not log in. */
  onRefused(id: string, error: ReconnectNeeded): void;
  /** The watch of a mailbox reaches its server no more. */
  onLost(id: string): void;
  /** The mailboxes' newest connections. One that is on its way out may still run a call, but watches no more. */
  newest: WeakMap<MailConnector, MailTarget>;
  /** The person's. */
  zone(): string;
  mailMark(connector: MailConnector): KeptValue<MailMark>;
  mailFull(connector: MailConnector): KeptValue<string | undefined>;
  lettersNotInSent(connector: MailConnector): KeptValue<LetterNotInSent[]>;
}

type Headers = Record<string, string>;

function httpTarget(connector: HttpConnector, sources: TargetSources): McpHttpTarget {
  const { id, url } = connector;
  let own: Promise<Headers> | undefined;
  const headers = async () => {
    // Once for each connection; a failure is tried again with the next request.
    own ??= ownHeaders(connector, sources);
    const fixed = await own.catch((error) => {
      own = undefined;
      throw error;
    });
    return hasOwnAuthorization(connector) ? fixed : { ...fixed, ...(await sources.signIn.authHeaders(id, url)) };
  };
  const entry = { url, headers } satisfies Record<keyof OwnFields<HttpConnector>, unknown>;
  return { ...entry, home: sources.home(connector) };
}

/** Then the app's own sign-in is never used for it. */
export function hasOwnAuthorization({ headers = {} }: Pick<HttpConnector, 'headers'>): boolean {
  return Object.keys(headers).some((name) => name.toLowerCase() === 'authorization');
}

async function ownHeaders({ url, headers = {} }: HttpConnector, { secrets }: TargetSources): Promise<Headers> {
  const host = tryParseUrl(url)?.hostname.replace(/^\[|\]$/g, '');
  const resolved = new Map<string, [name: string, value: string]>();
  for (const [name, text] of Object.entries(headers)) {
    const value = await resolveHandles(secrets, text, host);
    const key = name.toLowerCase();
    resolved.set(key, [name, key === 'authorization' ? withScheme(value) : value]);
  }
  return Object.fromEntries(resolved.values());
}

/** A bare token is a bearer token. */
function withScheme(value: string): string {
  return /^[A-Za-z]+ \S/.test(value) ? value : `Bearer ${value}`;
}

async function mailTarget(connector: MailConnector, sources: TargetSources): Promise<MailTarget> {
  const { id, name, mail } = connector;
  // The servers come from `sources`, which looks for those that are missing. `agent` is whom new mail wakes.
  const { address, password: ownPassword, user, contactStopFile, imap: _, smtp: __, agent: ___, ...others } = mail;
  others satisfies NothingElse;
  const assertConnector = () => {
    if (!sources.isCurrent(connector)) throw new McpTransportError('Mailbox incarnation changed.');
  };
  const servers = await sources.mailServers(connector);
  assertConnector();
  const generation = sources.identify(connector, servers);
  const assertCurrent = () => {
    assertConnector();
    if (connector.mailGeneration !== generation) throw new McpTransportError('Mailbox incarnation changed.');
  };
  const login = async () => {
    assertCurrent();
    const password = await resolveHandles(sources.secrets, ownPassword, servers.imap.host).catch((error) => {
      if (!(error instanceof ReconnectNeeded)) throw error;
      throw new ReconnectNeeded(`The password of ${name} is missing – put it into mail.json.`);
    });
    assertCurrent();
    return { user: user ?? servers.user ?? address, password };
  };
  const mark = sources.mailMark(connector);
  const watches = () => sources.isCurrent(connector) && sources.newest.get(connector) === target;
  const target: MailTarget = eachField({
    kind: 'mail',
    id,
    address,
    imap: servers.imap,
    smtp: servers.smtp,
    contactStopFile:
      contactStopFile === undefined ? undefined : contactStopPath(contactStopFile, sources.paths.workspace),
    paths: sources.paths,
    zone: sources.zone,
    mask: (text) => maskText(sources, text),
    series: sources.loginGuard(connector),
    login,
    assertCurrent,
    onNewMail: (info) => {
      assertCurrent();
      if (!watches()) throw new McpTransportError('Another connection watches.');
      sources.onNewMail(id, { ...info, generation });
    },
    onRefused: (error) => {
      if (watches()) sources.onRefused(id, error);
    },
    onLost: () => {
      if (watches()) sources.onLost(id);
    },
    mark: {
      get: () => {
        assertCurrent();
        return mark.get();
      },
      set: (value) => {
        assertCurrent();
        mark.set(value);
      },
    },
    full: sources.mailFull(connector),
    notInSent: sources.lettersNotInSent(connector),
  });
  sources.newest.set(connector, target);
  return target;
}

/** The text with the secrets that it names. `host` is where they go. */
async function resolveHandles(secrets: Pick<SecretVault, 'use'>, text: string, host?: string): Promise<string> {
  const values = new Map<string, string>();
  for (const id of secretHandleIds(text)) {
    values.set(secretHandle(id), await secrets.use(id, systemId, host).catch((error) => unavailable(id, error)));
  }
  return text.replace(secretHandlePattern, (handle) => values.get(handle) ?? handle);
}

function unavailable(id: string, error: unknown): never {
  if (!(error instanceof OstrelError)) throw error;
  throw new ReconnectNeeded(
    error.code !== 'not_found'
      ? error.message
      : `${secretHandle(id)} is not in the secrets catalog – save it there first (secrets.save).`,
  );
}
