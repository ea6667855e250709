import type { JsonObject } from '../../../common/json.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount, aWindow } from '../accounts/account.test-support.ts';
import { aModel } from '../catalog/catalog.test-support.ts';
import { CatalogIndex } from '../catalog/catalog-index.ts';
import type { RouteRequest } from './route-request.ts';

/** Monday, 09:00 in the zone of these tests. */
export const now = new ManualClock().now();

/** A plan's week, used so far, that ends at 14:00. */
export const week = (usedPercent: number, name = 'weekly') => ({
  readAt: now,
  windows: [aWindow(name, usedPercent, now + 5 * hourMs)],
});

const efforts: CatalogModel['efforts'] = ['low', 'medium', 'high'];
const models = [
  aModel('claude:opus-2', { tier: 'frontier', relCost: 0.5, efforts, caps: { vision: true, contextTokens: 500_000 } }),
  aModel('claude:sonnet-2', { efforts, relCost: 0.3, caps: { contextTokens: 200_000 } }),
  aModel('claude:sonnet-1', { efforts, relCost: 0.3 }),
  aModel('claude:haiku', { tier: 'small', relCost: 0.1, strengths: { coding: -1 } }),
  aModel('openai:gpt', { tier: 'frontier', relCost: 0.6 }),
  aModel('ollama:llama', { tier: 'local', relCost: 0 }),
];
const accounts = [
  anAccount({ id: 'plan', label: 'Plan', provider: 'claude', auth: 'cli', limits: week(50) }),
  anAccount({ id: 'key', label: 'Key', provider: 'openai' }),
  anAccount({ id: 'pc', label: 'PC', provider: 'ollama', auth: 'local' }),
];

/** How a case differs from a worker's turn in a company with a plan, a paid key and a local server. */
export interface RouteCase extends Partial<Omit<RouteRequest, 'agent'>> {
  who?: 'manager' | 'system';
  policy?: JsonObject;
  routing?: Partial<Settings['routing']>;
  /** Changes by id; an unknown id is added, and null takes one away. */
  accounts?: Record<string, Partial<Account> | null>;
  models?: Record<string, Partial<CatalogModel> | null>;
}

export async function routerFor({ who, policy = {}, routing = {}, ...given }: RouteCase = {}) {
  const { accounts: accountChanges, models: modelChanges, ...more } = given;
  const index = new CatalogIndex(changed(models, modelChanges, aModel));
  const accountList = changed(accounts, accountChanges, (id) => anAccount({ id, label: id }));
  const services = await testServices({
    accounts: { list: () => accountList },
    catalog: { index: () => index, flush: async () => {}, refresh: async () => {} },
  });
  services.settings.update({ routing, profile: { timezone: 'UTC' } });
  const agent = { id: who === 'system' ? who : 'ben', name: 'Ben', mode: who ?? 'general', modelPolicy: policy };
  const request: RouteRequest = { agent, mode: { category: who === 'system' ? 'decision' : 'chat' }, ...more };
  return { services, request, accounts: accountList, route: () => services.router.route(request) };
}

function changed<Item extends { id: string }>(
  items: Item[],
  changes: Record<string, Partial<Item> | null> = {},
  make: (id: string) => Item,
): Item[] {
  const ids = new Set([...items.map(({ id }) => id), ...Object.keys(changes)]);
  return [...ids]
    .filter((id) => changes[id] !== null)
    .map((id) => ({ ...(items.find((item) => item.id === id) ?? make(id)), ...changes[id] }));
}
