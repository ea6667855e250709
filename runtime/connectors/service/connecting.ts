import { OstrelError } from '../../../common/errors.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { Services } from '../../services.ts';
import type { HttpConnector } from '../../storage/connectors/connector.ts';
import { signInHint, signsIn } from '../connector-facts.ts';
import { McpAuthRequired, McpTransportError, OAuthUnsupported } from '../mcp/mcp-errors.ts';
import type { ConnectionSlots } from '../pool/connection-slots.ts';
import type { AppSignIn, StartedSignIn } from '../sign-in/app-sign-in.ts';
import { AppNotAllowed } from './app-consent.ts';
import type { AppItem } from './app-item.ts';
import type { AppItems } from './app-items.ts';
import { cleanMessage, connectFailureText, silentHost } from './connection-texts.ts';

interface ConnectingOptions {
  services: Services;
  items: AppItems;
  slots: ConnectionSlots;
  signIn: AppSignIn;
  isStopped(): boolean;
  /** The origin of a plain address on the home network that the person typed in. */
  home(connector: HttpConnector): string | undefined;
  track(work: Promise<void>): void;
  connected(item: AppItem): void;
  /** An attempt failed, and not for want of access. */
  failed(item: AppItem): void;
}

interface Attempt {
  /** May open a sign-in page for the person. */
  signIn?: boolean;
  afterSignIn?: boolean;
}

/** Connects an app anew and tells by its item's status what came of it, through the app's sign-in where it needs one. */
export class Connecting {
  constructor(private readonly options: ConnectingOptions) {}

  async attempt(item: AppItem, how: Attempt = {}): Promise<void> {
    const { items, slots, services, connected } = this.options;
    const { connector } = item;
    const nth = ++item.attempt;
    const isCurrent = () => !this.options.isStopped() && items.get(connector.id) === item && item.attempt === nth;
    if (!connector.enabled || !isCurrent()) return;
    item.waits = undefined;
    items.setStatus(item, 'connecting');
    try {
      const { wanted } = item;
      item.wanted = undefined;
      // Listing the tools needs no more access, so the app would not ask for it again.
      if (wanted && how.signIn && signsIn(connector)) throw wanted;
      const tools = await slots.use(connector, (connection) => connection.listTools());
      if (!isCurrent()) return;
      item.renewed = false;
      items.takeTools(item, tools);
      items.answered(item);
      services.log.info('connector connected', { appId: connector.id, tools: tools.length });
      connected(item);
    } catch (error) {
      if (!isCurrent()) return;
      slots.retire(connector.id);
      await this.#failed(item, error, how, isCurrent);
    }
  }

  /**
   * Once after each success: the app may have ended the access token before its time. A call that began before another
   * one had the token renewed (`wasRenewed`) gets the new one too.
   */
  renewOnce(item: AppItem, error: unknown, wasRenewed = item.renewed): boolean {
    const { signIn } = this.options;
    const { connector } = item;
    const canRenew =
      error instanceof McpAuthRequired &&
      error.status === 401 &&
      !wasRenewed &&
      signsIn(connector) &&
      signIn.hasGrant(connector.id);
    if (!canRenew) return false;
    if (!item.renewed) signIn.invalidate(connector.id);
    item.renewed = true;
    return true;
  }

  endSignIn(item: AppItem): void {
    const { signIn } = item;
    item.signIn = undefined;
    signIn?.cancel();
  }

  async #failed(item: AppItem, error: unknown, how: Attempt, isCurrent: () => boolean): Promise<void> {
    const { items, services, failed } = this.options;
    const { connector } = item;
    if (error instanceof McpAuthRequired) {
      if (this.renewOnce(item, error)) return this.attempt(item, how);
      if (how.afterSignIn) {
        return items.setStatus(item, 'signin', `The sign-in did not give access to ${connector.name}. Try again.`);
      }
      return how.signIn && signsIn(connector)
        ? this.#beginSignIn(item, connector, error, isCurrent)
        : items.setStatus(item, 'signin', signInHint(connector));
    }
    if (error instanceof AppNotAllowed) {
      item.waits = error.waits;
      return items.setStatus(item, 'signin', error.message);
    }
    if (error instanceof ReconnectNeeded) {
      return items.setStatus(item, 'signin', signInHint(connector, cleanMessage(error)));
    }
    const level = silentHost(connector, error) ? 'info' : 'warn';
    services.log[level]('connector failed', { appId: connector.id, error: errorName(error) });
    const isProtected = connector.resultProjection !== undefined && services.settings.get().apps?.resultProjection;
    const text = isProtected ? 'The protected connector could not connect.' : connectFailureText(connector, error);
    items.setStatus(item, 'error', text);
    failed(item);
  }

  async #beginSignIn(
    item: AppItem,
    connector: HttpConnector,
    challenge: McpAuthRequired,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { items, signIn, services, home, track } = this.options;
    const { id: appId, name: appName, url: resourceUrl } = connector;
    this.endSignIn(item);
    let started: StartedSignIn;
    try {
      started = await signIn.begin({ appId, resourceUrl, challenge, appName, home: home(connector) });
    } catch (error) {
      if (isCurrent()) this.#signInNotStarted(item, error);
      return;
    }
    if (!isCurrent()) {
      started.done.catch(() => {});
      return started.cancel();
    }
    item.signIn = started;
    items.setStatus(item, 'waiting');
    track(this.#followSignIn(item, started));
    services.host.openExternal(started.authUrl).catch((error) => {
      // The page's address is in the list and in the status file all the same.
      services.log.warn('connector sign-in page did not open', { appId, error: errorName(error) });
    });
  }

  #signInNotStarted(item: AppItem, error: unknown): void {
    const { items, services } = this.options;
    const { id: appId, name } = item.connector;
    if (error instanceof OAuthUnsupported) {
      const text = 'This server allows no sign-in from here – put a key into its "headers" (Authorization).';
      items.setStatus(item, 'signin', text);
      return;
    }
    services.log.warn('connector sign-in did not start', { appId, error: errorName(error) });
    const hasReason = error instanceof OstrelError || error instanceof McpTransportError;
    items.setStatus(item, 'error', (hasReason && cleanMessage(error)) || `The sign-in to ${name} could not start.`);
  }

  async #followSignIn(item: AppItem, started: StartedSignIn): Promise<void> {
    try {
      await started.done;
    } catch (error) {
      if (item.signIn !== started) return;
      item.signIn = undefined;
      const { name } = item.connector;
      const text = cleanMessage(error) || `The sign-in to ${name} did not finish.`;
      return this.options.items.setStatus(item, 'signin', text);
    }
    if (item.signIn !== started) return;
    item.signIn = undefined;
    item.renewed = false;
    await this.attempt(item, { afterSignIn: true });
  }
}

export function errorName(error: unknown): string {
  return error instanceof Error ? error.name : 'unknown';
}
