import { randomUUID } from 'node:crypto';
import { backoffDelay } from '../../../common/backoff.ts';
import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import { connectorHas } from '../../../common/connectors/transports.ts';
import { asObject } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import type { MailConnector } from '../../storage/connectors/connector.ts';
import { type ConnectorFiles, openConnectorFiles } from '../../storage/connectors/connector-files.ts';
import { readConnectors } from '../../storage/connectors/read-connectors.ts';
import { personZone } from '../../storage/person-zone.ts';
import { lastGood } from '../../storage/text-files/last-good.ts';
import type { MailLookup } from '../mail/discovery/lookup-mail-servers.ts';
import { ImapLoginGuard } from '../mail/imap/login-guard.ts';
import type { NewMailWake } from '../mail/watch/new-mail-wake.ts';
import type { AppConnection } from '../mcp/app-connection.ts';
import { McpTransportError } from '../mcp/mcp-errors.ts';
import { buildTarget, type MailServers, type TargetSources } from '../pool/build-target.ts';
import type { ConnectTarget } from '../pool/connect-connector.ts';
import { ConnectionSlots } from '../pool/connection-slots.ts';
import { MailboxLogins } from '../pool/mailbox-logins.ts';
import type { AppSignIn } from '../sign-in/app-sign-in.ts';
import type { AppsKv } from '../sign-in/apps-kv.ts';
import { AppCalls } from './app-calls.ts';
import { AppConsent } from './app-consent.ts';
import { AppItems } from './app-items.ts';
import { Connecting, errorName } from './connecting.ts';
import { connectFailureText, mailLoginText } from './connection-texts.ts';
import { KeptState } from './kept-state.ts';

const uuid4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;
const pace = { first: 2 * secondMs, greatest: 30 * minuteMs };

export interface AppPartsOptions {
  services: Services;
  kv: AppsKv;
  signIn: AppSignIn;
  connect(target: ConnectTarget, lifetime: AbortSignal): Promise<AppConnection>;
  lookup(address: string): Promise<MailLookup>;
  wake: Pick<NewMailWake, 'notice' | 'close'>;
  timers: Timers;
  onChange(): void;
}

/** The working parts of the connected apps, and how they hear of each other. */
export class AppParts {
  readonly files: ConnectorFiles;
  readonly kept: KeptState;
  readonly consent: AppConsent;
  readonly guards: LoginGuards;
  readonly items: AppItems;
  readonly slots: ConnectionSlots;
  readonly logins: MailboxLogins;
  readonly connecting: Connecting;
  readonly calls: AppCalls;
  readonly relisting: Relisting;
  isStopped = true;
  readonly #running = new Set<Promise<unknown>>();

  constructor(readonly options: AppPartsOptions) {
    const { services, kv, signIn, connect, timers } = options;
    const { paths, log, rootWatcher, clock, settings } = services;
    this.files = openConnectorFiles(paths.data, {
      log,
      writes: rootWatcher,
      memoryOf: (label) => lastGood(services, label),
    });
    this.kept = new KeptState(kv);
    this.consent = new AppConsent(services, kv, this.kept, () => readConnectors(this.files).connectors);
    this.guards = new LoginGuards(clock);
    this.relisting = new Relisting(timers, (id) => this.track(this.#listAgain(id)));
    this.items = new AppItems({
      services,
      kept: this.kept,
      onChange: options.onChange,
      toolHost: {
        state: (id) => this.items.get(id),
        projectionEnabled: () => settings.get().apps?.resultProjection === true,
        storeProjection: (rows) => this.kept.keepProjection(rows),
        call: (offered, tool, args, signal) => this.calls.call(offered, tool, args, signal),
      },
    });
    const sources = this.#createSources();
    this.slots = new ConnectionSlots({
      open: async (connector, lifetime) => {
        this.consent.check(connector);
        return connect(await buildTarget(connector, sources), lifetime);
      },
      onToolsChanged: (id) => this.relisting.schedule(id),
      timers,
      log,
    });
    this.logins = this.#createLogins();
    this.connecting = new Connecting({
      services,
      items: this.items,
      slots: this.slots,
      signIn,
      home: (connector) => this.kept.home(connector),
      isStopped: () => this.isStopped,
      track: (work) => this.track(work),
      connected: ({ connector: { id } }) => this.logins.hold(id),
      failed: ({ connector }) => connectorHas(connector, 'password') && this.logins.retry(connector.id),
    });
    this.calls = new AppCalls(this);
  }

  connectedMailbox(id: string): MailConnector | undefined {
    const { connector, status } = this.items.get(id) ?? {};
    return connectorHas(connector, 'wakes') && status === 'ok' ? connector : undefined;
  }

  /** For work in the background, whose failures are handled in it. */
  track<Result>(work: Promise<Result>): Promise<Result> {
    const ended = work.finally(() => this.#running.delete(ended));
    this.#running.add(ended);
    return ended;
  }

  async idle(): Promise<void> {
    while (this.#running.size > 0) await Promise.all(this.#running);
  }

  #createLogins(): MailboxLogins {
    const { timers, lookup, services } = this.options;
    return new MailboxLogins({
      slots: this.slots,
      timers,
      log: services.log,
      lookup,
      track: (work) => this.track(work),
      connected: (id) => (this.isStopped ? undefined : this.connectedMailbox(id)),
      connect: (id) => {
        const item = this.items.get(id);
        if (item?.status === 'error') this.track(this.connecting.attempt(item));
      },
      isOpen: (id) => {
        const item = this.items.get(id);
        if (item) this.items.answered(item);
      },
      isAway: (id, error) => {
        const item = this.items.get(id);
        if (item?.status === 'ok') this.items.setStatus(item, 'error', connectFailureText(item.connector, error));
      },
      needsSignIn: (id, reason, refusals) => {
        const item = this.items.get(id);
        if (item?.status === 'ok') this.items.setStatus(item, 'signin', mailLoginText(reason, refusals));
      },
    });
  }

  #createSources(): TargetSources {
    const { services, signIn, kv, wake } = this.options;
    return {
      secrets: services.secrets,
      signIn,
      paths: services.paths,
      isCurrent: (connector) => this.items.get(connector.id)?.connector === connector,
      home: (connector) => this.kept.home(connector),
      mailServers: (connector) => this.logins.serversOf(connector),
      identify: (connector, servers) => {
        connector.mailGeneration = mailboxGeneration(kv, connector, servers);
        return connector.mailGeneration;
      },
      loginGuard: (connector) => this.guards.of(connector),
      newest: new WeakMap(),
      onNewMail: (id, info) => {
        if (!this.connectedMailbox(id)) throw new McpTransportError('The mailbox is not connected.');
        wake.notice(id, info);
      },
      onRefused: (id, error) => this.logins.watchRefused(id, error),
      onLost: (id) => this.logins.watchLost(id),
      zone: () => personZone(services),
      mailMark: (connector) => this.kept.mailMark(connector),
      mailFull: (connector) => ({
        get: () => this.kept.mailFull(connector),
        set: (full) => {
          if (full === this.kept.mailFull(connector) || this.items.get(connector.id)?.connector !== connector) return;
          this.kept.keepMailFull(connector, full);
          this.items.announce(connector.id);
        },
      }),
      lettersNotInSent: (connector) => this.kept.lettersNotInSent(connector),
    };
  }

  /** Says whether the app has other tools now. */
  async #listAgain(id: string): Promise<boolean> {
    const item = this.items.get(id);
    if (!item?.connector.enabled || this.isStopped) return false;
    try {
      const tools = await this.slots.use(item.connector, (connection) => connection.listTools());
      const isSame = JSON.stringify(tools) === JSON.stringify(item.tools);
      if (this.isStopped || this.items.get(id) !== item || isSame) return false;
      this.items.takeTools(item, tools);
      this.items.announce(id);
      return true;
    } catch (error) {
      const { log } = this.options.services;
      log.warn('connector tools were not listed again', { appId: id, error: errorName(error) });
      return false;
    }
  }
}

/**
 * Gives the mailbox's generation: the same one as long as its address, user and servers stay, so that a notice of new
 * mail is never taken for another mailbox's. `found` are the servers in use, known once it connects.
 */
function mailboxGeneration(kv: AppsKv, { id, mail }: MailConnector, found?: MailServers): string {
  const facts = [mail.address, mail.user ?? null, serverFacts(mail.imap), serverFacts(mail.smtp)];
  const config = JSON.stringify(facts);
  const effective =
    found && JSON.stringify([...facts, found.user ?? null, serverFacts(found.imap), serverFacts(found.smtp)]);
  if (/secret:\/\//i.test(effective ?? config)) throw new Error('Mailbox identity unresolved.');

  const key = `mailidentity:${id}`;
  const stored = asObject(kv.get(key));
  const isSame =
    stored.config === config &&
    (effective === undefined || stored.effective === undefined || stored.effective === effective);
  const generation =
    isSame && typeof stored.generation === 'string' && uuid4.test(stored.generation) ? stored.generation : randomUUID();
  const next = { generation, config, effective: effective ?? (isSame ? stored.effective : undefined) };
  if (JSON.stringify(next) !== JSON.stringify(stored)) kv.set(key, next);
  return generation;
}

function serverFacts(server: MailServer | undefined) {
  return server ? [server.host.toLowerCase(), server.port, server.tls] : null;
}

/**
 * Lists an app's tools again some time after it announced a change, once for announcements that come together. An app
 * that announces changes where there are none, perhaps because it was asked for the list, is asked later each time.
 */
class Relisting {
  readonly #timers = new Map<string, unknown>();
  readonly #fruitless = new Map<string, number>();

  constructor(
    private readonly timers: Timers,
    /** Says whether the list was another one. */
    private readonly list: (id: string) => Promise<boolean>,
  ) {}

  schedule(id: string): void {
    if (this.#timers.has(id)) return;
    const fruitless = this.#fruitless.get(id) ?? 0;
    const timer = this.timers.set(() => void this.#list(id, fruitless), backoffDelay(fruitless + 1, pace));
    this.#timers.set(id, timer);
  }

  cancel(id: string): void {
    this.timers.clear(this.#timers.get(id));
    this.#timers.delete(id);
    this.#fruitless.delete(id);
  }

  stop(): void {
    for (const id of this.#timers.keys()) this.cancel(id);
  }

  async #list(id: string, fruitless: number): Promise<void> {
    this.#timers.delete(id);
    this.#fruitless.set(id, fruitless + 1);
    if (await this.list(id)) this.#fruitless.delete(id);
  }
}

/** One guard for each mailbox. An edited entry may have the right password now, and starts with a new one. */
class LoginGuards {
  readonly #guards = new Map<string, { fingerprint: string; guard: ImapLoginGuard }>();

  constructor(private readonly clock: Clock) {}

  of({ id, fingerprint }: MailConnector): ImapLoginGuard {
    const kept = this.#guards.get(id);
    if (kept?.fingerprint === fingerprint) return kept.guard;
    const guard = new ImapLoginGuard(this.clock);
    this.#guards.set(id, { fingerprint, guard });
    return guard;
  }
}
