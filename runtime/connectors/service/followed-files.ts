import { connectorHas } from '../../../common/connectors/transports.ts';
import type { ConnectorProblem } from '../../../common/records/connected-app.ts';
import { forgetGrants } from '../../security/lasting-grants/lasting-grants.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { type ReadConnectors, readConnectors } from '../../storage/connectors/read-connectors.ts';
import type { AppItem } from './app-item.ts';
import type { AppParts } from './app-parts.ts';
import { errorName } from './connecting.ts';

/** Makes the running connectors those of the connector files. */
export class FollowedFiles {
  problems: ConnectorProblem[] = [];

  constructor(private readonly parts: AppParts) {}

  /** On start nothing opens a sign-in page, and an app whose tools are known is connected when it is first used. */
  apply({ isStart = false, opensPages = !isStart }: { isStart?: boolean; opensPages?: boolean } = {}): void {
    const { files, items, options } = this.parts;
    let read: ReadConnectors;
    try {
      read = readConnectors(files);
    } catch (error) {
      options.services.log.warn('connector files could not be read', { error: errorName(error) });
      return;
    }
    this.problems = read.problems;
    this.#followNames(read.connectors);
    for (const connector of read.connectors) {
      const old = items.get(connector.id);
      const { fingerprint, name } = old?.connector ?? {};
      if (fingerprint === connector.fingerprint && name === connector.name) continue;
      if (old) this.#drop(old);
      // The id has moved on to another app, which must not get what this one was granted.
      if (old && name !== connector.name && !this.#isRenamed(old.connector, connector, read.connectors)) {
        this.#forget(connector.id);
      }
      this.#add(connector, isStart, opensPages);
    }
    const ids = new Set(read.connectors.map(({ id }) => id));
    for (const item of items.all()) {
      if (ids.has(item.connector.id)) continue;
      this.#drop(item);
      items.remove(item.connector.id);
    }
    this.#forgetRemoved(ids);
  }

  /** Whoever corrects an app's name has not to sign in again. Of two that are alike, nobody knows which one it was. */
  #followNames(connectors: readonly Connector[]): void {
    const { kept, items, options } = this.parts;
    const ids = new Set(connectors.map(({ id }) => id));
    const known = kept.ids();
    for (const connector of connectors) {
      const { id, fingerprint } = connector;
      if (known.has(id) || items.get(id) || connectors.filter((one) => one.fingerprint === fingerprint).length > 1)
        continue;
      const [from, ...others] = kept.idsLike(connector);
      if (!from || ids.has(from) || others.length > 0) continue;
      const old = items.get(from);
      if (old) {
        this.#drop(old);
        items.remove(from);
      }
      options.signIn.invalidate(from);
      kept.move(from, id);
      for (const kind of ['app', 'tool'] as const) forgetGrants(options.services, kind, from);
    }
  }

  /** The same entry under a name that gives the same id, where no other is like it. */
  #isRenamed(old: Connector, { fingerprint }: Connector, connectors: readonly Connector[]): boolean {
    const isAlone = (list: readonly Connector[]) => list.filter((one) => one.fingerprint === fingerprint).length === 1;
    return (
      old.fingerprint === fingerprint &&
      isAlone(connectors) &&
      isAlone(this.parts.items.all().map((item) => item.connector))
    );
  }

  #add(connector: Connector, isStart: boolean, opensPages: boolean): void {
    const { items, kept, logins, connecting } = this.parts;
    const { id, enabled } = connector;
    const item: AppItem = { connector, status: enabled ? 'ok' : 'off', tools: [], registered: [], attempt: 0 };
    const tools = kept.tools(connector);
    items.put(item);
    if (!enabled) {
      item.tools = tools;
      return;
    }
    items.register(item, tools);
    if (isStart && tools.length > 0) logins.hold(id);
    else this.parts.track(connecting.attempt(item, { signIn: opensPages }));
  }

  #drop(item: AppItem): void {
    const { items, slots, guards, logins, connecting, relisting } = this.parts;
    const { connector } = item;
    item.attempt++;
    connecting.endSignIn(item);
    if (connectorHas(connector, 'password')) {
      connector.mailGeneration = undefined;
      guards.of(connector).grant();
    }
    relisting.cancel(connector.id);
    logins.forget(connector.id);
    items.unregister(item);
    slots.close(connector.id);
  }

  /** A typing error or a file that is missing for a moment must cost nobody their sign-in. */
  #forgetRemoved(ids: ReadonlySet<string>): void {
    const { files, items, kept, options } = this.parts;
    if (this.problems.length > 0 || !files.mcp.isWhole() || !files.mail.isWhole()) return;
    for (const id of kept.ids()) if (!ids.has(id)) this.#forget(id);
    // A mailbox under the id of a removed app: it was granted nothing itself.
    for (const { connector } of items.all()) {
      if (connectorHas(connector, 'password') && options.signIn.hasGrant(connector.id)) this.#endGrant(connector.id);
    }
  }

  #forget(appId: string): void {
    this.parts.kept.forget(appId);
    for (const kind of ['app', 'tool'] as const) forgetGrants(this.parts.options.services, kind, appId);
    this.#endGrant(appId);
  }

  #endGrant(appId: string): void {
    const { options } = this.parts;
    options.signIn.forget(appId).catch((error) => {
      options.services.log.warn('connector sign-in was not revoked', { appId, error: errorName(error) });
    });
  }
}
