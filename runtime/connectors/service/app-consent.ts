import type { MailboxBrake, MailboxSettings } from '../../../common/connectors/mailbox-settings.ts';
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
  ) {}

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
    const needs = this.needs([connector]);
    if (needs.length > 0) {
      const key = this.#keyOf(connector);
      const isOpen = needs.every(
        (need) => this.services.security.check({ ...need, agentId: '', runId: undefined }) === 'open',
      );
      if (!isOpen) throw new AppNotAllowed({ key, asks: visibleText(this.#textOf(connector)) });
      this.allowKeys([key]);
    }
    this.#keepBrakes(connector);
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

  /** What held for the app until now, and no longer would. */
  #liftedBy(connector: Connector): string[] {
    const now = brakesOf(connector);
    return Object.entries(this.#brakes()[placeKey(connector)] ?? {}).flatMap(([brake, before]) => {
      const holds = typeof before === 'number' ? Number(now[brake]) >= before : now[brake] === before;
      return holds ? [] : brake;
    });
  }

  #keepBrakes(connector: Connector): void {
    const { [placeKey(connector)]: before = {}, ...others } = this.#brakes();
    const now = brakesOf(connector);
    if (JSON.stringify(now) === JSON.stringify(before)) return;
    this.kv.set(brakesKey, Object.keys(now).length > 0 ? { ...others, [placeKey(connector)]: now } : others);
  }

  #brakes(): Record<string, Brakes> {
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
  const { resultProjection: rules, toolPrices } = connector;
  const ofMailbox = connectorHas(connector, 'letters') ? mailboxBrakes(connector.mail) : [];
  const prices = typeof toolPrices === 'object' ? [...toolPrices] : [];
  return {
    ...Object.fromEntries(ofMailbox),
    ...(rules && { 'agents see only chosen fields of its answers': JSON.stringify(rules === 'invalid' || [...rules]) }),
    ...Object.fromEntries(
      prices.flatMap(([tool, usd]) => (usd === 'unreadable' ? [] : [[`"${tool}" costs money`, usd]])),
    ),
  };
}

const mailboxBrakeTexts: Record<MailboxBrake, (value: string) => string> = {
  contactStopFile: (list) => `nobody on the list ${list} gets letters`,
};

function mailboxBrakes(mail: MailboxSettings): [text: string, value: string][] {
  return (Object.keys(mailboxBrakeTexts) as MailboxBrake[]).flatMap((field) => {
    const value = mail[field];
    return value === undefined ? [] : [[mailboxBrakeTexts[field](value), value]];
  });
}

/** It may hold a key, so it is no text to keep. */
function placeKey(connector: Connector): string {
  return stepFingerprint(connector.transport, factsOf(connector).place(connector));
}
