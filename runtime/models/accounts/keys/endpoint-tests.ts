import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { ModelCallError } from '../../../../common/models/model-call-error.ts';
import { type AccountProvider, endpointProviders } from '../../../../common/models/providers.ts';
import { engineOf } from '../account-engine.ts';
import type { AccountsService } from '../accounts-service.ts';
import { checkedServerUrl } from './api-key-account-fields.ts';
import { givenKey } from './key-secrets.ts';
import { maskKeys } from './mask-keys.ts';

const maxModels = 200;

/** Lists an endpoint's models before anything is saved. The key is held in memory for that one request. */
export class EndpointTests {
  readonly #keys = new Map<string, string | undefined>();

  constructor(private readonly accounts: AccountsService) {}

  key(id: string): string | undefined {
    return this.#keys.get(id);
  }

  async run(provider: AccountProvider, url?: string, apiKey?: string): Promise<{ models: string[] }> {
    const { services } = this.accounts;
    const engine = endpointProviders.some((id) => id === provider) && engineOf(services, provider);
    if (!engine) throwBadRequest('Only an API endpoint can be tested.');
    const baseUrl = checkedServerUrl(provider, url);
    const key = await givenKey(services, apiKey);
    const id = `test_${crypto.randomUUID()}`;
    const auth = key ? 'api_key' : 'none';
    this.#keys.set(id, key);
    try {
      const listed = await engine.listModels(
        this.accounts.blank(provider, { id, label: 'Test', auth, baseUrl, priority: 0 }),
      );
      return { models: listed.slice(0, maxModels).map(({ model }) => maskKeys(services, model, key)) };
    } catch (error) {
      const said = error instanceof ModelCallError ? error.message : 'The server did not answer with a model list.';
      throw new OstrelError('unavailable', maskKeys(services, said, key));
    } finally {
      this.#keys.delete(id);
    }
  }
}
