import { dropUndefined } from '../../../../common/columns.ts';
import { staysNearby } from '../../../../common/models/providers.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { ListedModel } from '../../contract/engine.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import type { ApiConnection } from '../api-connection.ts';
import type { ApiConversation } from '../api-conversation.ts';
import { ApiEngine, type ApiEngineOptions, type ListingEntry } from '../api-engine.ts';
import { rulesFor, type ServiceHosts } from '../services/service-rules.ts';
import { openingContent } from './chat-content.ts';
import { ChatConversation } from './chat-conversation.ts';
import { type EffortProfile, effortProfile, noEfforts } from './effort-profile.ts';
import { LocalContextSizer } from './local-context-sizer.ts';
import { modelsPassedOn } from './models-passed-on.ts';
import { isSizedModel } from './sized-models.ts';

/** Runs turns on any server that speaks chat completions, hosted or local. */
export class CompatibleEngine extends ApiEngine {
  readonly id = 'compatible';
  readonly #sizer = new LocalContextSizer();
  /** For each connection, the models of its latest listing. */
  readonly #profiles = new Map<string, Map<string, EffortProfile>>();

  constructor(
    options: ApiEngineOptions,
    private readonly hosts: ServiceHosts,
  ) {
    super(options);
  }

  protected async startConversation(request: EngineRequest, connection: ApiConnection): Promise<ApiConversation> {
    const { account, model } = request;
    const rules = rulesFor({ provider: account.provider, baseUrl: connection.baseUrl, model }, this.hosts);
    const content = await openingContent(request, rules.audioAsFile === true);
    const profile = await this.#profileFor(request);
    return new ChatConversation(request, connection, { content, profile, rules, sizer: this.#sizer });
  }

  protected override keyCheckPath(provider: string, baseUrl: string): string | undefined {
    return rulesFor({ provider, baseUrl }, this.hosts).keyPath;
  }

  protected override listedModels(entries: ListingEntry[], account: Account): ListedModel[] {
    const offered = entries.filter(({ id }) => !isSizedModel(id));
    const profiles = new Map(offered.map((entry) => [entry.id, effortProfile(account.provider, entry)]));
    this.#profiles.set(connectionKey(account), profiles);
    return super.listedModels(offered, account).map((listed) => {
      const { efforts, defaultEffort } = profiles.get(listed.model) ?? noEfforts;
      return dropUndefined({ ...listed, efforts, defaultEffort });
    });
  }

  protected override async withMore(listed: ListedModel[], account: Account, connection: ApiConnection) {
    // An Ollama may also be added as a server of no known kind.
    const mayPassOn = account.provider === 'ollama' || (account.provider === 'compatible' && staysNearby(account));
    if (!mayPassOn) return listed;
    const isElsewhere = await modelsPassedOn(connection);
    return listed.map((one) => (isElsewhere(one.model) ? { ...one, passedOn: true } : one));
  }

  async #profileFor({ account, model, signal }: EngineRequest): Promise<EffortProfile> {
    if (account.provider !== 'openrouter' && account.provider !== 'deepseek') return noEfforts;
    const key = connectionKey(account);
    // Without its listing the service itself says what is wrong.
    if (!this.#profiles.has(key))
      await raceAbort(signal, this.listModels(account)).catch(() => signal.throwIfAborted());
    const profiles = this.#profiles.get(key);
    // OpenRouter takes names with an ending that it does not list, such as ":online".
    return profiles?.get(model) ?? profiles?.get(model.replace(/:[^:/]+$/, '')) ?? noEfforts;
  }
}

function connectionKey({ id, provider, baseUrl, home }: Account): string {
  return JSON.stringify([id, provider, baseUrl, home]);
}
