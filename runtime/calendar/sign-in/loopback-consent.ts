import { dropUndefined } from '../../../common/columns.ts';
import { calendarKinds } from '../../../common/connectors/calendar-kinds.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { humanId, newId } from '../../../common/ids.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { CalendarSignIn, CalendarSource } from '../../../common/records/calendar-source.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { quoted } from '../../../common/text/wording.ts';
import {
  type ConsentAnswer,
  type LoopbackListener,
  startLoopbackListener,
} from '../../net/incoming/loopback-listener.ts';
import type { Services } from '../../services.ts';
import type { ClientChoice } from './client-choice.ts';
import { exchangeCode, OAuthTokens, saveRefreshToken } from './oauth-tokens.ts';
import type { OAuthPreset } from './presets.ts';

type Nullable<Fields> = { [Name in keyof Fields]?: Fields[Name] | null };

/** What a sign-in needs of the connected calendars. */
export interface ConsentParts {
  sources: {
    list(ownerId?: string): CalendarSource[];
    insert(source: CalendarSource): void;
    /** Null clears a field. */
    patch(id: string, fields: Nullable<CalendarSource>): void;
    /** What the provider keeps from one read to the next. */
    state(id: string): JsonObject;
    setState(id: string, state: JsonObject, at: number): void;
  };
  /** The device id of this PC. */
  selfPc(): string;
  /** Announces `calendar.sources`. */
  changed(): void;
  /** Starts the first read. */
  connected(sourceId: string): void;
}

interface ConsentOptions {
  preset: OAuthPreset;
  clients: ClientChoice;
  /** What the account says of itself: the source's label, and state to keep with it. */
  describe?(accessToken: string): Promise<{ label?: string; state?: JsonObject }>;
}

/** Signs the person in to one provider's calendars in their browser. One sign-in is open at a time. */
export class LoopbackConsent {
  readonly tokens: OAuthTokens;
  /** Why the last sign-in did not end in a connection. */
  lastError?: string;
  #open?: LoopbackListener;

  constructor(
    private readonly services: Services,
    private readonly parts: ConsentParts,
    private readonly options: ConsentOptions,
  ) {
    const { clock, secrets } = services;
    const { preset, clients } = options;
    // Another app in the settings later leaves the calendars alone that are connected already.
    const client = (sourceId: string) => {
      const { clientId } = parts.sources.state(sourceId);
      return clients.client(typeof clientId === 'string' ? clientId : undefined);
    };
    this.tokens = new OAuthTokens({ clock, secrets, preset, client });
  }

  get waiting(): boolean {
    return this.#open !== undefined;
  }

  /** What the person can do while there is no app to sign in with. */
  get whyNot(): string | undefined {
    const { clients } = this.options;
    return clients.clientId() ? undefined : clients.connectHint;
  }

  status(): CalendarSignIn {
    const source = this.#source();
    return dropUndefined<CalendarSignIn>({
      configured: this.whyNot === undefined,
      connected: source !== undefined,
      sourceId: source?.id,
      waiting: this.waiting || undefined,
      error: this.lastError,
    });
  }

  /** Opens the consent page, and gives its address for when that fails. */
  async connect(ownClientId?: string): Promise<{ authUrl: string }> {
    const { preset, clients } = this.options;
    const clientId = ownClientId?.trim() || clients.clientId() || throwUnavailable(clients.connectHint);
    this.stop();
    const listener = await startLoopbackListener({ ports: [0], path: '' });
    // Another one may have begun meanwhile.
    this.stop();
    this.lastError = undefined;
    this.#open = listener;
    void this.#finish(listener, clientId);
    const scope = preset.scopes.join(' ');
    const params = { client_id: clientId, response_type: 'code', scope, ...preset.params };
    const authUrl = listener.address(preset.authUrl, params);
    await this.services.host.openExternal(authUrl).catch((error) => {
      const facts = { kind: preset.kind, error: cutText(errorText(error), 120) };
      this.services.log.warn('calendar consent page did not open', facts);
    });
    return { authUrl };
  }

  stop(): void {
    this.#open?.close();
    this.#open = undefined;
  }

  async #finish(listener: LoopbackListener, clientId: string): Promise<void> {
    const { kind, ownAppHint } = this.options.preset;
    try {
      await this.#complete(clientId, await listener.answer);
    } catch (error) {
      if (this.#open !== listener) return;
      const [text, reason] =
        error instanceof OstrelError
          ? [error.message, error.code]
          : [`${calendarKinds[kind].name} was not connected.`, 'error'];
      const mayNeedOwnApp = reason !== 'conflict' && this.options.clients.isBuiltIn(clientId);
      this.lastError = mayNeedOwnApp ? `${text} ${ownAppHint}` : text;
      this.services.log.info('calendar consent ended without a connection', { kind, reason });
    }
    if (this.#open !== listener) return;
    this.#open = undefined;
    this.parts.changed();
  }

  async #complete(clientId: string, answer: ConsentAnswer): Promise<void> {
    const { clock, secrets, db, log } = this.services;
    const { preset, clients } = this.options;
    const { sources, selfPc, connected } = this.parts;
    const { kind } = preset;
    const tokens = await exchangeCode(preset, await clients.client(clientId), answer, clock.now());
    if (!preset.isEnough(tokens.granted)) {
      throw new OstrelError('forbidden', `${calendarKinds[kind].account} calendar access was not granted.`);
    }
    const account = await this.#describe(tokens.accessToken);

    const before = this.#source();
    const was = before && sources.state(before.id).address;
    if (was && !account) {
      throwUnavailable(
        `${calendarKinds[kind].account} did not say whose account this is. Nothing was changed; try again.`,
      );
    }
    const is = account?.state?.address;
    if (before && was && is && was !== is) throw otherAccount(before, asText(was), asText(is));
    if (before) this.tokens.forget(before.id);
    const secretId = await saveRefreshToken(secrets, preset, tokens.refreshToken, before?.secretId);
    // Looked up again: the person may have removed it meanwhile.
    const known = this.#source();
    const id = known?.id ?? newId('cal');
    const signedIn = { secretId, pcDeviceId: selfPc(), writable: true, status: 'ok' } as const;
    db.tx(() => {
      const state = sources.state(id);
      if (known) {
        const isOtherClient = state.clientId !== clientId;
        const isSurelySame = !isOtherClient && is !== undefined && was === is;
        const fresh = { ...(!isSurelySame && { syncToken: null }), ...(isOtherClient && { writeCalendarId: null }) };
        sources.patch(id, { ...signedIn, error: null, ...fresh });
      } else {
        const label = firstChars(account?.label?.trim() ?? '', 80) || calendarKinds[kind].name;
        sources.insert({ id, ownerId: humanId, kind, label, visible: true, ...signedIn, createdAt: clock.now() });
      }
      const { horizon: _, ...kept } = { ...state, ...account?.state };
      sources.setState(id, { ...kept, clientId, scopes: tokens.granted }, clock.now());
    });
    this.tokens.hold(id, tokens.accessToken, tokens.expiresAt);
    log.info('calendar account connected', { kind, sourceId: id, renewed: known !== undefined });
    connected(id);
  }

  #source(): CalendarSource | undefined {
    return this.parts.sources.list(humanId).find(({ kind }) => kind === this.options.preset.kind);
  }

  /** Nothing when it can't be asked now. */
  async #describe(accessToken: string): Promise<{ label?: string; state?: JsonObject } | undefined> {
    try {
      return (await this.options.describe?.(accessToken)) ?? {};
    } catch (error) {
      const facts = { kind: this.options.preset.kind, error: cutText(errorText(error), 120) };
      this.services.log.info('calendar account did not describe itself', facts);
      return undefined;
    }
  }
}

/** What is written into a calendar goes out in its account's name, so no other one takes its place unasked. */
function otherAccount({ label }: CalendarSource, was: string, is: string): OstrelError {
  return new OstrelError(
    'conflict',
    `Nothing was changed: you signed in as ${is}, and ${quoted(label, 60)} is a calendar of ${was}. Sign in as ${was}, or remove that calendar first.`,
  );
}
