import type { EachField } from '../../common/columns.ts';
import type { MailboxFieldAllowedAnew, MailboxSettings } from '../../common/connectors/mailbox-settings.ts';
import type { ConnectorTransport } from '../../common/connectors/transports.ts';
import { isAppSecretName } from '../../common/secrets/app-secret-names.ts';
import { withoutEnd } from '../../common/text/without-end.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { hideValue } from '../security/secrets/vault/without-values.ts';
import { credentialOf, isSensitiveHeader } from '../storage/connectors/check-new-entry.ts';
import type { Connector, HttpConnector, OwnFields, StdioConnector } from '../storage/connectors/connector.ts';
import { hasOwnAuthorization } from './pool/build-target.ts';
import { mailLoginText } from './service/connection-texts.ts';

/** What is asked of a connector's own fields, whichever they are. */
interface Facts<One extends Connector> {
  /** Nothing of it is secret: an address may hold a key behind its host, and a command in its arguments. */
  address(one: One): string;
  /** By what it is known under whatever name: each is the same for the same app, or for the same account there. */
  places(one: One): unknown[];
  /** What it does, with which secrets. Once that changes, it has to be allowed again. */
  effect(one: One): object;
  /** Who gets the values that a call hands over. */
  receiver(one: One): string | { site: string };
  /** Keys that may stand in its entry in the clear. */
  keys(one: One): string[];
  /** What gives it its access again. The person reads it too, so what only an agent can do stands elsewhere. */
  signInHint(one: One, reason: string): string;
}

const facts: { [Transport in ConnectorTransport]: Facts<Extract<Connector, { transport: Transport }>> } = {
  http: {
    address: ({ url }) => tryParseUrl(url)?.host ?? '',
    places: ({ url, headers }) => [
      pageOf(url),
      ...keysIn(headers, isSensitiveHeader).map((key) => [tryParseUrl(url)?.hostname, key]),
    ],
    effect: ({ url, headers }) => ({ url, headers }) satisfies EachField<OwnFields<HttpConnector>>,
    receiver: ({ url, name }) => ({ site: tryParseUrl(url)?.hostname ?? name }),
    keys: ({ headers }) => keysIn(headers, isSensitiveHeader),
    signInHint: (one, reason) =>
      reason ||
      (hasOwnAuthorization(one)
        ? 'The server refused the key in its "headers" – check the secret it names.'
        : 'It needs a sign-in.'),
  },
  stdio: {
    address: ({ command }) => (command.split(/[\\/]/).at(-1) ?? '').replace(/\.(exe|cmd|bat|ps1|com)$/i, ''),
    places: ({ command, args }) => [[command, args]],
    effect: ({ command, args, cwd, env }) =>
      ({ command, args, cwd, env }) satisfies EachField<OwnFields<StdioConnector>>,
    receiver: ({ command }) => command,
    keys: ({ env }) => keysIn(env, isAppSecretName),
    signInHint: (_, reason) =>
      reason || 'The server wants a key – put it into its "env" in mcp.json (as secret://<id>).',
  },
  mail: {
    address: ({ mail }) => mail.address,
    places: ({ mail }) => [mail.address.toLowerCase(), { password: mail.password }],
    effect: ({ mail: { address, password, user, imap, smtp } }) =>
      ({ address, password, user, imap, smtp }) satisfies EachField<Pick<MailboxSettings, MailboxFieldAllowedAnew>>,
    // Whoever gets the mail can read it.
    receiver: () => ({ site: 'e-mail' }),
    keys: ({ mail }) => [mail.password],
    signInHint: (_, reason) => mailLoginText(reason),
  },
};

export function factsOf(connector: Connector): Facts<Connector> {
  // Those of its own transport take it.
  return facts[connector.transport] as Facts<Connector>;
}

/** The text without the keys that the person wrote into the connector's entry in the clear: the vault does not know them. */
export function hideOwnSecrets(connector: Connector, text: string): string {
  return factsOf(connector)
    .keys(connector)
    .filter((value) => value && !value.startsWith('secret://'))
    .reduce((rest, value) => hideValue(rest, value), text);
}

export function signInHint(connector: Connector, reason = ''): string {
  return factsOf(connector).signInHint(connector, reason);
}

/** Whether the app's own sign-in gives it access. */
export function signsIn(connector: Connector): connector is HttpConnector {
  return connector.transport === 'http' && !hasOwnAuthorization(connector);
}

/** Other spellings of an address lead to the same server. */
function pageOf(address: string): string {
  const url = tryParseUrl(address);
  return url ? withoutEnd(`${url.host}${url.pathname}`.toLowerCase(), /\//) : address;
}

function keysIn(record: Record<string, string> = {}, isSensitive: (name: string) => boolean): string[] {
  return Object.entries(record).flatMap(([name, value]) => (isSensitive(name) ? credentialOf(value) : []));
}
