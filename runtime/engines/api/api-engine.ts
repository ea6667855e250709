import { OstrelError } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { noModelYet } from '../../../common/models/accounts/blocked.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import { isLocalProvider, staysNearby } from '../../../common/models/providers.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Account } from '../../../common/records/account.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { accountHeaders } from '../../models/http/account-headers.ts';
import { discardBody, readModelJson } from '../../models/http/read-body.ts';
import { statusError } from '../../models/http/status-error.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { AccountCheck, Engine, EngineId, ListedModel, SteerHaste } from '../contract/engine.ts';
import { engineErrors, modelErrorData } from '../contract/engine-errors.ts';
import type { EngineRequest, EngineResult } from '../contract/engine-request.ts';
import { type ApiConnection, getFromProvider } from './api-connection.ts';
import type { ApiConversation } from './api-conversation.ts';
import { DispensableFields } from './dispensable-fields.ts';
import { ToolLoop } from './tool-loop.ts';

const maxModels = 500;
const maxNameLength = 200;
/** OpenRouter describes each of its hundreds of models at length. */
const maxListingBytes = 8 * mebibyte;
const keyMissing = 'Add an API key for this connection.';

/** Claude refuses a schema with these, and other services some of them. Whoever asked checks the answer anyway. */
const bounds: readonly string[] = ['minimum', 'maximum', 'minLength', 'maxLength', 'minItems', 'maxItems'];

export interface ApiEngineOptions {
  apiKey(account: Account): Promise<string | undefined>;
  fetch: ModelFetch;
  clock: Clock;
}

export type ListingEntry = JsonObject & { id: string };

/** Runs turns on a provider's HTTP API; a subclass speaks the wire. Nothing is kept from one turn to the next. */
export abstract class ApiEngine implements Engine {
  abstract readonly id: EngineId;
  readonly caps = { dynamicTools: true, images: true, structured: true, trace: true, ownTools: undefined };
  readonly steerConfirms = true;
  /** Nothing is kept outside of the runtime. */
  readonly deleteSession = undefined;
  protected readonly modelsPath: string = '/models';
  readonly #running = new Map<string, ToolLoop>();
  readonly #dispensable = new DispensableFields();
  readonly #schemaAnswers = new SchemaAnswers();

  constructor(private readonly options: ApiEngineOptions) {}

  async run(request: EngineRequest): Promise<EngineResult> {
    const { account, runId } = request;
    let connection: ApiConnection;
    try {
      connection = await this.#connect(account);
    } catch (thrown) {
      if (thrown instanceof OstrelError) return { text: '', stop: 'error', error: thrown.toData() };
      const message = asText(asObject(thrown).message) || 'Invalid connection.';
      return { text: '', stop: 'error', error: { code: 'bad_request', message } };
    }
    if (!connection.key && keyRequired(account)) {
      return { text: '', stop: 'error', error: engineErrors.unavailable(keyMissing) };
    }
    return this.#schemaAnswers.ask(request, connection.baseUrl, async (asked) => {
      const loop = new ToolLoop(request, connection.key);
      this.#running.set(runId, loop);
      const result = await loop.run(() => this.startConversation(asked, connection));
      // An attempt that was given up may end after the next attempt of its run has begun.
      if (this.#running.get(runId) === loop) this.#running.delete(runId);
      return result;
    });
  }

  async steer(runId: string, text: string, taken?: () => void, haste?: SteerHaste): Promise<boolean> {
    return this.#running.get(runId)?.steer(text, taken, haste) ?? false;
  }

  recall(taken: () => void): boolean {
    return [...this.#running.values()].some((loop) => loop.recall(taken));
  }

  async listModels(account: Account): Promise<ListedModel[]> {
    const connection = await this.#connect(account);
    const { baseUrl, key } = connection;
    const keyCheckPath = this.keyCheckPath(account.provider, baseUrl);
    if (keyCheckPath) await discardBody(await getFromProvider(connection, keyCheckPath));
    const { data } = asObject(await readModelJson(await getFromProvider(connection, this.modelsPath), maxListingBytes));
    if (!Array.isArray(data)) {
      throw new ModelCallError(engineErrors.unavailable('The server did not return a supported model list.'));
    }
    const isUsable = (entry: JsonObject): entry is ListingEntry =>
      typeof entry.id === 'string' && entry.id.length <= maxNameLength && !(key && entry.id.includes(key));
    const entries = asObjects(data).filter(isUsable).slice(0, maxModels);
    const listed = this.listedModels(
      entries.sort((a, b) => a.id.localeCompare(b.id)),
      account,
    );
    return this.withMore(listed, account, connection);
  }

  async checkAccount(account: Account): Promise<AccountCheck> {
    try {
      const key = await this.options.apiKey(account);
      if (!key && keyRequired(account)) return { state: 'needs_login', message: keyMissing };
      const models = await this.listModels(account);
      if (models.length > 0) return { state: 'ok', plan: isLocalProvider(account.provider) ? 'local' : 'api' };
      const message = staysNearby(account) ? noModelYet : 'The server is reachable, but no models are available.';
      return { state: 'error', message };
    } catch (thrown) {
      return failedCheck(thrown);
    }
  }

  async dispose(): Promise<void> {}

  protected abstract startConversation(request: EngineRequest, connection: ApiConnection): Promise<ApiConversation>;

  protected authHeaders(key: string | undefined): Record<string, string> {
    return accountHeaders(key);
  }

  protected effortsFor(_model: string): Effort[] {
    return ['none'];
  }

  /** A path that proves the key, for a server that shows its listing to anybody. */
  protected keyCheckPath(_provider: string, _baseUrl: string): string | undefined {
    return undefined;
  }

  protected listedModels(entries: ListingEntry[], _account: Account): ListedModel[] {
    return entries.map(({ id, display_name }) => ({
      model: id,
      name: firstChars(asText(display_name), maxNameLength) || id,
      efforts: this.effortsFor(id),
    }));
  }

  /** What only another of the server's answers tells of its models. */
  protected async withMore(listed: ListedModel[], _: Account, __: ApiConnection): Promise<ListedModel[]> {
    return listed;
  }

  async #connect(account: Account): Promise<ApiConnection> {
    const { fetch, clock } = this.options;
    const baseUrl = serverBaseUrl(account);
    const key = await this.options.apiKey(account);
    const headers = this.authHeaders(key);
    const isOwn = staysNearby(account);
    return { accountId: account.id, baseUrl, isOwn, key, headers, fetch, clock, dispensable: this.#dispensable };
  }
}

/**
 * A server that was given a key needs it: in a company that was brought from another PC, it may not be readable any more.
 * Programs on the person's own computers mostly take anybody.
 */
function keyRequired({ provider, secretId }: Account): boolean {
  return !isLocalProvider(provider) && (Boolean(secretId) || provider !== 'compatible');
}

function failedCheck(thrown: unknown): AccountCheck {
  const error = modelErrorData(thrown);
  const message = asText(asObject(thrown).message) || 'The connection check failed.';
  if (error?.code === 'rate_limited') return { state: 'cooling', message };
  if (error?.details?.unreachable) return { state: 'unreachable' };
  return { state: message === statusError(401).message ? 'needs_login' : 'error', message };
}

/**
 * Gets answers that follow a schema. A model that takes no schema is told it in words, and from then on at once: which
 * models those are changes too often to be listed.
 */
class SchemaAnswers {
  readonly #inWords = new Set<string>();

  async ask(
    request: EngineRequest,
    baseUrl: string,
    run: (request: EngineRequest) => Promise<EngineResult>,
  ): Promise<EngineResult> {
    const { outputSchema, system, model } = request;
    if (!outputSchema) return run(request);
    const id = `${baseUrl} ${model}`;
    if (!this.#inWords.has(id)) {
      const result = await run({ ...request, outputSchema: withoutBounds(outputSchema) });
      const { code, details: { setup, refused, overflow } = {} } = result.error ?? {};
      if (code !== 'bad_request' || setup || refused || overflow || request.signal.aborted) return result;
    }
    const told = `I answer with one JSON object that follows this JSON schema, and write nothing else:\n${JSON.stringify(outputSchema)}`;
    const stable = [system.stable, told].filter(Boolean).join('\n\n');
    const result = await run({ ...request, outputSchema: undefined, system: { ...system, stable } });
    if (result.stop === 'done') this.#inWords.add(id);
    return result;
  }
}

function withoutBounds(schema: JsonSchema): JsonSchema {
  const text = JSON.stringify(schema, (key, value) =>
    typeof value === 'number' && bounds.includes(key) ? undefined : value,
  );
  return JSON.parse(text);
}
