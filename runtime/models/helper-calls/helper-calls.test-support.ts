import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import { usageWindowName } from '../../../common/models/accounts/usage-windows.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { fakeModelKey } from '../../../fakes/model-server/model-server.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { createEngines } from '../../engines/create-engines.ts';
import type { Environment } from '../../outside/addresses.ts';
import { anAccount, aWindow } from '../accounts/account.test-support.ts';
import { aModel } from '../catalog/catalog.test-support.ts';
import { CatalogIndex } from '../catalog/catalog-index.ts';
import { nearbyWhere } from './bound-words.ts';

/** For words that are nobody's. */
export const anywhere = nearbyWhere(false);

/** The real container with the real engines, whose ChatGPT plan endpoint is the scripted server `plan`. */
export async function companyWithModels(env: Environment = {}) {
  const plan = await testModelServer();
  const services = await testServices({}, { TAMSEL_CHAT_GPT: plan.origin, ...env });
  const { accounts, catalog, settings, clock } = services;
  services.engines = createEngines(services, { fake: false });
  const models: CatalogModel[] = [];
  vi.spyOn(catalog, 'index').mockImplementation(() => new CatalogIndex(models));
  vi.spyOn(catalog, 'refresh').mockResolvedValue();
  return {
    services,
    plan,
    allowPaid: (allowPaidFallback: boolean) => settings.update({ routing: { allowPaidFallback } }),
    /** A server with one model, on a paid key unless it is `free`. Later ones rank lower. */
    async connect(name: string, { free = false, ...fields }: Partial<CatalogModel> & { free?: boolean } = {}) {
      const server = await testModelServer({ keys: free ? [] : [`${fakeModelKey}-${name}`], models: [name] });
      const { id } = await accounts.add({ provider: 'compatible', baseUrl: server.baseUrl, apiKey: server.key });
      await accounts.checkNow(id);
      const price = { inputPerM: 1000, outputPerM: 2000, source: 'feed' } as const;
      const strengths = { 'cheap-chat': 0.9 - 0.8 * models.length };
      models.push(aModel(`compatible:${name}`, { accounts: [id], price, strengths, ...fields }));
      return { server, id };
    },
    /** A Codex login whose token is its id, with so much of its plan used. */
    signIn(id: string, usedPercent: number) {
      const home = join(services.paths.temp, id);
      mkdirSync(home, { recursive: true });
      writeFileSync(join(home, 'auth.json'), JSON.stringify({ tokens: { access_token: id, account_id: 'chatgpt-1' } }));
      plan.keys.push(id);
      const limits = {
        readAt: clock.now(),
        windows: [aWindow(usageWindowName(300), usedPercent, clock.now() + hourMs)],
      };
      accounts.save(anAccount({ id, provider: 'codex', auth: 'cli', plan: 'plus', home, limits }));
      if (models.some(({ provider }) => provider === 'codex')) return;
      for (const tier of ['small', 'strong'] as const) {
        models.push(aModel(`codex:${tier}`, { engine: 'codex', tier, efforts: ['low', 'medium'] }));
      }
    },
    /** A decision API with the model "judge", on a paid key unless it is `free`. */
    async connectDecisionApi({ free = false } = {}) {
      const server = await testModelServer(free ? { keys: [] } : {});
      const { id } = await accounts.add({ provider: 'decision-api', baseUrl: server.baseUrl, apiKey: server.key });
      settings.update({ routing: { decision: `${id}:judge` } });
      const asked = () => server.traffic.filter(({ path }) => path.endsWith('/divaduriv'));
      return { server, id, asked };
    },
  };
}
