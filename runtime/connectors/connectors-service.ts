import { statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { type ConnectorFileKind, connectorHas } from '../../common/connectors/transports.ts';
import { errorText, OstrelError } from '../../common/errors.ts';
import type { ConnectedApp, ConnectorProblem, ConnectorTarget } from '../../common/records/connected-app.ts';
import { secretHandleIds } from '../../common/secrets/secret-handles.ts';
import { SerialQueue } from '../../common/serial-queue.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { pathWithin } from '../../machine/files/real-path.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { type ConnectorChange, changeConnectors, refuseProblems } from '../storage/connectors/change-connectors.ts';
import type { Connector, MailConnector } from '../storage/connectors/connector.ts';
import { readConnectors } from '../storage/connectors/read-connectors.ts';
import { connectorsOf } from '../storage/connectors/written-connectors.ts';
import { dataEntries } from '../storage/data-entries.ts';
import type { Need } from '../tools/tool-definition.ts';
import { nameMailAgentsById } from './files/mail-agent-ids.ts';
import { moveClearSecrets } from './files/move-clear-secrets.ts';
import { unmatchedPriceProblems, writeConnectorStatus } from './files/status-file.ts';
import { stopNeeds } from './mail/rules/contact-stops.ts';
import type { AppConsent } from './service/app-consent.ts';
import type { AppItem } from './service/app-item.ts';
import { AppParts, type AppPartsOptions } from './service/app-parts.ts';
import { FollowedFiles } from './service/followed-files.ts';

/** What an interpreter is given to run. Other files in the arguments are a program's data. */
const scriptName = /\.(?:[cm]?[jt]s|py|rb|pl|php|lua|sh|ps1|jar|exe|bat|cmd)$/i;

const gatherMs = 200;

type ConnectorsOptions = Omit<AppPartsOptions, 'onChange' | 'timers'> & Partial<Pick<AppPartsOptions, 'timers'>>;

/** The connected apps and mailboxes: what the connector files name, as it runs, with the tools it gives the agents. */
export class ConnectorsService {
  readonly #parts: AppParts;
  readonly #followed: FollowedFiles;
  readonly #report: StatusReport;
  readonly #moves = new SerialQueue();
  #stopWatching: (() => void)[] = [];

  constructor(private readonly options: ConnectorsOptions) {
    const { timers = unrefTimers } = options;
    this.#report = new StatusReport(timers, () => this.#writeStatus());
    this.#parts = new AppParts({ ...options, timers, onChange: () => this.#changed() });
    this.#followed = new FollowedFiles(this.#parts);
  }

  start(): void {
    const { files } = this.#parts;
    const { bus, log, rootWatcher, secrets } = this.options.services;
    this.#parts.isStopped = false;
    guarded(log, 'what holds agents back in apps was not kept', () => this.consent.start());
    // Before the files are made: that one is missing must not be taken for the removal of all its apps.
    this.#followed.apply({ isStart: true });
    try {
      files.mcp.prepare();
      files.mail.prepare();
    } catch (error) {
      log.warn('connector files could not be prepared', { error: errorText(error) });
    }
    this.#changed();
    this.#stopWatching = [
      rootWatcher.register(dataEntries.connectors, () => this.#apply()),
      secrets.observe((id) => this.#takeSecret(id)),
      bus.on('ids.moved', () => this.takeArrived()),
    ];
    this.#settleFiles();
  }

  async stop(): Promise<void> {
    const { files, items, slots, logins, connecting, relisting } = this.#parts;
    this.options.wake.close();
    this.#parts.isStopped = true;
    for (const stop of this.#stopWatching) stop();
    relisting.stop();
    logins.stop();
    for (const item of items.all()) connecting.endSignIn(item);
    this.options.signIn.close();
    await slots.closeAll();
    this.#report.flush();
    files.mcp.close();
    files.mail.close();
  }

  get consent(): AppConsent {
    return this.#parts.consent;
  }

  list(): ConnectedApp[] {
    return this.#parts.items.list();
  }

  /** What is wrong in the connector files. */
  problems(): ConnectorProblem[] {
    return [...this.#followed.problems, ...unmatchedPriceProblems(this.#parts.items.all())];
  }

  /** The entries as the connector files have them now; secrets are in them as handles. */
  connectors(): Connector[] {
    return readConnectors(this.#parts.files).connectors;
  }

  /** The secrets that a file's entries name, also those that cannot be connected until they are mended. */
  secretIds(file: ConnectorFileKind): string[] {
    return secretHandleIds(JSON.stringify(this.#parts.files[file].entries()));
  }

  /** Another one after any edit of the app's entry. */
  fingerprint(id: string): string | undefined {
    return this.#parts.items.get(id)?.connector.fingerprint;
  }

  /** Where the programs of connected apps lie. Writing there counts as running a command. */
  programPlaces(): string[] {
    return programPlaces(this.connectors(), this.options.services.paths.workspace);
  }

  /** The ids of the apps whose tools can be called. They are the same for every agent. */
  usable(): string[] {
    return this.list()
      .filter(({ status, tools }) => (status === 'ok' || status === 'connecting') && tools > 0)
      .map(({ id }) => id);
  }

  connectedMailbox(id: string): MailConnector | undefined {
    return this.#parts.connectedMailbox(id);
  }

  /** Whether the app has answered since the start. */
  hasAnswered(id: string): boolean {
    return this.#parts.items.get(id)?.hasAnswered === true;
  }

  /** Connects an app that has stopped once more, where nobody may sit: it opens no sign-in page. */
  async tryAgain(id: string): Promise<void> {
    const { items } = this.#parts;
    const item = items.get(id);
    const isBusy = item?.status === 'off' || item?.status === 'waiting';
    if (item && !isBusy) await this.#parts.track(this.#connectAnew(item, { signIn: false }));
  }

  /** Connects the app anew. It may open a sign-in page, and then gives the app as it waits for the person. */
  async reconnect(id: string, expected?: ConnectorTarget): Promise<ConnectedApp> {
    const item = this.#parts.items.get(id) ?? this.#unknown(id);
    this.#checkUnchanged(item, expected);
    this.#parts.connecting.endSignIn(item);
    await this.#connectAnew(item, { signIn: true });
    const app = this.list().find((app) => app.id === id);
    if (!app) throw new OstrelError('not_found', 'The connector was removed.');
    return app;
  }

  /** Changes the connector files, or refuses. Only the person may add a plain address on the home network. */
  mutate(change: ConnectorChange, { byPerson = false } = {}): void {
    const { files, kept } = this.#parts;
    changeConnectors(files, change);
    if (change.kind === 'add' && byPerson) {
      const names = change.entries.map(({ name }) => name);
      for (const connector of this.connectors()) if (names.includes(connector.name)) kept.noteTyped(connector);
    }
    this.#apply();
  }

  /** The connectors as they would be after a change of `mcp.json`. Refuses what `mutate` would refuse. */
  preview(change: ConnectorChange): Connector[] {
    return connectorsOf('mcp', changeConnectors(this.#parts.files, change, { validateOnly: true }));
  }

  /** What an agent needs to put a text there, or to delete it, where it is a mailbox's list of contact stops. */
  stopNeeds(path: string, text?: string): Need[] {
    return stopNeeds(this.connectors(), this.options.services.paths.workspace, path, text);
  }

  /** Settles when no connection is being made and no sign-in is under way. */
  idle(): Promise<void> {
    return this.#parts.idle();
  }

  /** Takes up what the person's other PC wrote into the files. It opens no sign-in page here, where nobody may sit. */
  takeArrived(): void {
    if (!this.#parts.isStopped) this.#apply({ opensPages: false });
  }

  #apply(how?: { opensPages: boolean }): void {
    const before = JSON.stringify(this.#followed.problems);
    this.#followed.apply(how);
    if (JSON.stringify(this.#followed.problems) !== before) {
      this.#changed();
      this.options.services.bus.emit('apps.problems', {});
    }
    this.#settleFiles();
  }

  /** What somebody wrote by name or in the clear stands by id in the files. */
  #settleFiles(): void {
    const { services } = this.options;
    const { files, consent } = this.#parts;
    const move = async () => {
      if (this.#parts.isStopped) return;
      const allowed = this.connectors().filter((connector) => consent.needs([connector]).length === 0);
      const isNamed = nameMailAgentsById(files.mail, services.agents.list());
      if (!(await moveClearSecrets(files.mcp, services.secrets)) && !isNamed) return;
      // They do the same as before, with the same secrets.
      consent.allow(this.connectors().filter(({ id }) => allowed.some((before) => before.id === id)));
      this.takeArrived();
    };
    void this.#parts.track(this.#moves.run(() => guardedAsync(services.log, 'connector files not settled', move)));
  }

  /** A connection keeps the values with which it began, and a program its environment. With a deleted one, nothing goes on. */
  #takeSecret(id: string): void {
    const isGone = !this.options.services.secrets.find(id);
    for (const { connector } of this.#parts.items.all()) {
      if (!secretHandleIds(JSON.stringify(connector)).includes(id)) continue;
      if (isGone) this.#parts.slots.close(connector.id);
      void this.tryAgain(connector.id);
    }
  }

  async #connectAnew(item: AppItem, how: { signIn: boolean }): Promise<void> {
    const { slots, guards, connecting } = this.#parts;
    if (connectorHas(item.connector, 'password')) guards.of(item.connector).grant();
    slots.retire(item.connector.id);
    await connecting.attempt(item, how);
  }

  #checkUnchanged({ connector }: AppItem, expected: ConnectorTarget = connector): void {
    const { connectors, problems } = readConnectors(this.#parts.files);
    const now = connectors.find(({ id }) => id === connector.id);
    const isSame = [connector, expected].every(
      ({ id, name, transport }) => id === now?.id && name === now.name && transport === now.transport,
    );
    if (problems.length > 0) refuseProblems('conflict', problems);
    if (!isSame || now?.fingerprint !== connector.fingerprint) {
      throw new OstrelError('conflict', 'Connector changed; refresh the list.');
    }
    if (!connector.enabled) {
      throw new OstrelError('conflict', `${connector.name} is turned off ("disabled": true in its file).`);
    }
  }

  #unknown(id: string): never {
    const text = `No connector "${id}" – see <data>/connectors/status.json for the ids.`;
    throw new OstrelError('not_found', text, { details: { id } });
  }

  #changed(): void {
    if (!this.#parts.isStopped) this.#report.schedule();
  }

  #writeStatus(): void {
    const { paths, clock, rootWatcher } = this.options.services;
    writeConnectorStatus(paths.data, { apps: this.list(), problems: this.problems(), now: clock.now() }, rootWatcher);
  }
}

/**
 * Where the programs of these connectors lie, as far as their entries name it: whoever writes there changes what runs.
 * Of a folder that holds all of `shared`, only the script itself counts.
 */
function programPlaces(connectors: readonly Connector[], shared: string): string[] {
  return connectors.flatMap((connector) => {
    if (connector.transport !== 'stdio') return [];
    const { command, args, cwd } = connector;
    const scripts = [command, ...args.filter((arg) => scriptName.test(arg))]
      .map((word) => resolve(cwd ?? '.', word))
      .filter((path) => attempt(() => statSync(path))?.isFile());
    const folders = [...scripts.map((path) => dirname(path)), ...(cwd ? [resolve(cwd)] : [])];
    return [...scripts, ...folders.filter((folder) => !pathWithin(folder, shared))];
  });
}

/** Writes the status file soon after a change, once for all that come together. */
class StatusReport {
  #timer: unknown;

  constructor(
    private readonly timers: Timers,
    private readonly write: () => void,
  ) {}

  schedule(): void {
    this.#timer ??= this.timers.set(() => this.flush(), gatherMs);
  }

  /** Writes at once what still waits. */
  flush(): void {
    if (this.#timer === undefined) return;
    this.timers.clear(this.#timer);
    this.#timer = undefined;
    this.write();
  }
}
