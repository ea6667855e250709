import { billingClass } from '../../../common/models/accounts/billing-class.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { generalModeKey } from '../../../common/records/mode.ts';
import type { Route } from '../../../common/records/route.ts';
import type { Services } from '../../services.ts';
import { isDecisionEntry } from '../catalog/entries/model-functions.ts';
import { routeRuntimePrompt } from '../helper-calls/route-runtime-prompt.ts';
import { helperAgent } from '../routing/helper/helper-agent.ts';
import { accountAccess } from '../routing/pool/account-access.ts';
import type { RouteRequest } from '../routing/route-request.ts';
import { decisionRoute } from './decision-route.ts';
import type { Resolution } from './model-uses-report.ts';

// The two uses that the router answers.

const anyAgent = { ...helperAgent, id: 'ag_uses', name: 'Any agent' };

export async function resolveWork(services: Services, stored: string): Promise<Resolution> {
  const request = { agent: anyAgent, mode: services.modes.get(generalModeKey), text: '' };
  const { resolution, account } = await routed(services, services.router.pick(request), stored);
  const isPlan = account && billingClass(account) === 'plan' && (stored === 'auto' || stored === account.provider);
  return isPlan ? { ...resolution, kind: 'plan', modelId: account.provider } : resolution;
}

export async function resolveDecision(services: Services, stored: string): Promise<Resolution> {
  const api = decisionRoute(services);
  if (api)
    return { kind: 'model', accountId: api.account.id, modelId: `${api.account.id}:${api.model}`, name: api.model };
  // Looking is no helper call, so the router's watch is not told of it.
  const router = { route: (request: RouteRequest) => services.router.pick(request) };
  const { resolution, model } = await routed(services, routeRuntimePrompt({ router }, 'Which model decides'), stored);
  if (!model || isDecisionEntry(model)) return resolution;
  return {
    ...resolution,
    note: `No decision model yet – ${model.name}, a chat model, answers these calls`,
    action: { kind: 'ai', label: 'Set up with AI', target: 'decision' },
  };
}

async function routed(
  services: Services,
  routing: Promise<Route>,
  stored: string,
): Promise<{ resolution: Resolution; account?: Account; model?: CatalogModel }> {
  const { accounts, catalog } = services;
  const gone = stored === 'auto' ? undefined : stored;
  const route = await routing.catch(() => undefined);
  if (!route) return { resolution: { kind: 'none', gone } };

  const { modelId, accountId } = route;
  const [account, model] = [accounts.get(accountId), catalog.get(modelId)];
  const isStored = isCliProvider(stored)
    ? account?.provider === stored
    : modelId.endsWith(`:${stored}`) ||
      modelId === catalog.index().findModel(stored, accountAccess(services).byUsableAccount)?.id;
  const name = model?.name ?? modelId;
  return { resolution: { kind: 'model', accountId, modelId, name, gone: isStored ? undefined : gone }, account, model };
}
