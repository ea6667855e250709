import { canonicalJson } from '../../../common/canonical-json.ts';
import type { MailboxBrake, MailboxSettings } from '../../../common/connectors/mailbox-settings.ts';
import type { ServerBrake } from '../../../common/connectors/server-entry.ts';
import { connectorHas } from '../../../common/connectors/transports.ts';
import type { AppWaits } from '../../../common/records/connected-app.ts';
import { secretHandle, secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { visibleText } from '../../../common/text/visible-text.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { ConnectorPass } from '../../security/gate/gate-request.ts';
import { namesPaymentData } from '../../security/secrets/tools/payment-data.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { factsOf } from '../connector-facts.ts';
import type { AppsKv } from '../sign-in/apps-kv.ts';
import type { AppGrant } from '../sign-in/grants/registrations.ts';
import { grantKey } from '../sign-in/grants/registrations.ts';
import type { KeptState } from './kept-state.ts';

/** An entry of the connector files that nobody has allowed yet to start its program or to be given its secrets. */
export class AppNotAllowed extends ReconnectNeeded {
  constructor(readonly waits: AppWaits) {
    super('It waits until the person allows it in Settings › Apps.');
  }
}

const storeKey = 'allowed';
const brakesKey = 'brakes';
const maxAllowed = 1000;

/**
 * What the connector files name takes effect once it was allowed, whoever wrote it there and by whatever way: by the
 * person, or by the security settings when it first connects. An entry that changes has to be allowed again.
 */
export class AppConsent {
  constructor(
    private readonly services: Pick<Services, 'security' | 'secrets'>,
    private readonly kv: AppsKv,
    private readonly kept: Pick<KeptState, 'tools'>,
    /** The entries as the connector files have them now. */
    private readonly entries: () => readonly Connector[],
  ) {}

  /** Once: what ran before brakes were kept has its own from the first start on, not only from its next connection. */
  start(): void {
    if (this.kv.get(brakesKey) !== undefined) return;
    const ran = this.entries().filter((connector) => this.kept.tools(connector).length > 0);
    const places = ran.flatMap(placeKeys).map((place) => [place, brakesAt(place, ran)]);
    this.kv.set(brakesKey, withBrakes(Object.fromEntries(places)));
  }

  /** What an agent that writes these entries must be allowed, one question of each kind for all. */
  needs(connectors: readonly Connector[]): Need[] {
    const allowed = this.#allowed();
    const lifting = connectors.filter((connector) => this.#liftedBy(connector).length > 0);
    const asked = connectors.filter(
      (connector) =>
        !allowed.includes(this.#keyOf(connector)) &&
        // What listed its tools under the same entry ran before anybody was asked.
        (lifting.includes(connector) || this.kept.tools(connector).length === 0),
    );
    const programs = asked.filter(({ transport }) => transport === 'stdio');
    const takers = asked.filter((connector) => handlesOf(connector).length > 0);
    const payers = takers.filter((connector) => namesPaymentData(this.services, handlesOf(connector)));
    const need = (capability: Need['capability'], of: Connector[]): Need[] =>
      of.length > 0 ? [{ capability, about: of.map((connector) => this.#textOf(connector)).join('\n\n') }] : [];
    return [
      ...need('money', payers),
      ...need('commands', programs),
      ...need('accounts', takers),
      ...need(
        'setup',
        asked.filter((connector) => lifting.includes(connector)),
      ).map((one): Need => ({ ...one, eachTime: true })),
    ];
  }

  allow(connectors: readonly Connector[]): void {
    this.allowKeys(connectors.map((connector) => this.#keyOf(connector)));
  }

  /** The keys that `AppNotAllowed` gave. */
  allowKeys(keys: readonly string[]): void {
    const before = this.#allowed();
    const added = keys.filter((key) => !before.includes(key));
    if (added.length > 0) this.kv.set(storeKey, [...before, ...added].slice(-maxAllowed));
  }

  /** Throws unless the connector may be opened now. */
  check(connector: Connector): void {
    const key = this.#keyOf(connector);
    const needs = this.needs([connector]);
    if (needs.length > 0) {
      const isOpen = needs.every(
        (need) => this.services.security.check({ ...need, agentId: '', runId: undefined }) === 'open',
      );
      if (!isOpen) throw new AppNotAllowed({ key, asks: visibleText(this.#textOf(connector)) });
    }
    // Also what needs nothing as it ran before: that ends with the next change of its entry.
    this.allowKeys([key]);
    this.#keepBrakes(connector);
    const lasting = this.#keyOf(connector);
    if (key === lasting) return;
    // A yes to lift something holds for that once.
    this.kv.set(storeKey, [...this.#allowed().filter((one) => one !== key && one !== lasting), lasting]);
  }

  /** The program may pass on whatever it is told, so an agent's first question to it is one to the person. */
  passTo(connector: Connector, name: string): ConnectorPass {
    const { id } = connector;
    // Whoever signs in anew may do so with another account.
    const { signedInAt } = this.kv.get<Partial<AppGrant>>(grantKey(id)) ?? {};
    return { id, key: [consentKey(connector), signedInAt].filter(Boolean).join(' '), name };
  }

  /** The same for two entries exactly when they do the same with the same secrets, and lift the same. */
  #keyOf(connector: Connector): string {
    const lifted = this.#liftedBy(connector);
    return lifted.length === 0 ? consentKey(connector) : stepFingerprint(consentKey(connector), { lifted });
  }

  /** What held for the app until now, under all its entries, and no longer would. */
  #liftedBy(connector: Connector): string[] {
    const now = brakesOf(connector);
    const kept = this.#brakes();
    const lifted = placeKeys(connector).flatMap((place) => {
      const ways = (kept[place] ?? []).map((before) => liftedFrom(before, now));
      return ways.some((way) => way.length === 0) ? [] : (ways[0] ?? []);
    });
    return [...new Set(lifted)];
  }

  /** Each entry of an app has its own: two accounts of one service may be held back differently. */
  #keepBrakes(connector: Connector): void {
    const kept = this.#brakes();
    const now = brakesOf(connector);
    const others = this.entries().filter(({ id }) => id !== connector.id);
    const places = placeKeys(connector).map((place) => {
      const before = kept[place];
      // Those that came together, say from the person's other PC, stand as they came.
      const beside = brakesAt(place, others).filter((one) => !before || before.some((old) => isSame(old, one)));
      return [place, [now, ...beside.filter((one) => !isSame(one, now))]];
    });
    const next = withBrakes({ ...kept, ...Object.fromEntries(places) });
    if (!isSame(next, kept)) this.kv.set(brakesKey, next);
  }

  #brakes(): Record<string, Brakes[]> {
    return this.kv.get(brakesKey) ?? {};
  }

  #allowed(): string[] {
    const stored = this.kv.get(storeKey);
    return Array.isArray(stored) ? stored : [];
  }

  #textOf(connector: Connector): string {
    const names = handlesOf(connector).map(
      (id) => `"${this.services.secrets.find(id)?.row.label ?? secretHandle(id)}"`,
    );
    const secrets = names.length > 0 ? ` gets ${names.join(', ')} from Secrets` : '';
    const lifted = this.#liftedBy(connector).map((brake) => `\nNo longer holds there: ${brake}`);
    if (connector.transport !== 'stdio')
      return `${connector.name} (${addressText(connector)})${secrets}${lifted.join('')}`;
    const { command, args, cwd, env = {} } = connector;
    const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
    const lines = [...variables, [command, ...args].join(' '), ...(cwd ? [`in ${cwd}`] : [])];
    return `${connector.name}${secrets && `${secrets} and`} starts this program:\n${lines.join('\n')}${lifted.join('')}`;
  }
}

/** The same for two entries exactly when they do the same with the same secrets. */
function consentKey(connector: Connector): string {
  return stepFingerprint(connector.transport, factsOf(connector).effect(connector));
}

function handlesOf(connector: Connector): string[] {
  return secretHandleIds(JSON.stringify(factsOf(connector).effect(connector)));
}

function addressText(connector: Exclude<Connector, { transport: 'stdio' }>): string {
  if (connector.transport === 'http') return connector.url;
  const { address, imap, smtp } = connector.mail;
  const hosts = [...new Set([imap?.host, smtp?.host])].filter(Boolean);
  return [address, ...hosts].join(', ');
}

/** By what the person reads of each. A number may rise. */
type Brakes = Record<string, string | number>;

/** What of an entry holds agents back, though they may write it themselves. */
function brakesOf(connector: Connector): Brakes {
  const ofMailbox = connectorHas(connector, 'letters') ? mailboxBrakes(connector.mail) : [];
  return Object.fromEntries([...ofMailbox, ...Object.values(serverBrakes).flatMap((brakes) => brakes(connector))]);
}

const serverBrakes: Record<ServerBrake, (connector: Connector) => [text: string, value: string | number][]> = {
  resultProjection: ({ resultProjection: rules }) =>
    rules ? [['agents see only chosen fields of its answers', JSON.stringify(rules === 'invalid' || [...rules])]] : [],
  // With a price that cannot be read, the tool does not run: any that can be is a correction.
  tools: ({ toolPrices }) =>
    typeof toolPrices === 'object'
      ? [...toolPrices].map(([tool, usd]) => [`"${tool}" costs money`, usd === 'unreadable' ? 0 : usd])
      : [],
};

const mailboxBrakeTexts: Record<MailboxBrake, (value: string) => string> = {
  contactStopFile: (list) => `nobody on the list ${list} gets letters`,
};

function mailboxBrakes(mail: MailboxSettings): [text: string, value: string][] {
  return (Object.keys(mailboxBrakeTexts) as MailboxBrake[]).flatMap((field) => {
    const value = mail[field];
    return value === undefined ? [] : [[mailboxBrakeTexts[field](value), value]];
  });
}

function brakesAt(place: string, connectors: readonly Connector[]): Brakes[] {
  return connectors.filter((connector) => placeKeys(connector).includes(place)).map(brakesOf);
}

function withBrakes(places: Record<string, Brakes[]>): Record<string, Brakes[]> {
  const hasSome = (entries: Brakes[]) => entries.some((brakes) => Object.keys(brakes).length > 0);
  return Object.fromEntries(Object.entries(places).filter(([, entries]) => hasSome(entries)));
}

/** What of the one no longer holds in the other. */
function liftedFrom(before: Brakes, now: Brakes): string[] {
  return Object.entries(before).flatMap(([brake, value]) => {
    const holds = typeof value === 'number' ? Number(now[brake]) >= value : now[brake] === value;
    return holds ? [] : brake;
  });
}

function isSame(a: object, b: object): boolean {
  return canonicalJson(a) === canonicalJson(b);
}

/** They may hold a key, so they are no texts to keep. */
function placeKeys(connector: Connector): string[] {
  return factsOf(connector)
    .places(connector)
    .map((place) => stepFingerprint(connector.transport, place));
}
