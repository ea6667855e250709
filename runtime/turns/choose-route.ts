import type { Effort } from '../../common/models/effort-levels.ts';
import type { Account } from '../../common/records/account.ts';
import type { HeldWork } from '../../common/records/activity.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { EngineId } from '../engines/contract/engine.ts';
import { fakeModel } from '../engines/fake/fake-engine.ts';
import type { Services } from '../services.ts';

/** What one attempt of a turn runs on. */
export interface Route {
  engine: EngineId;
  account: Account;
  /** The catalog's id. */
  modelId: string;
  /** The provider's name for it. */
  model: string;
  modelName: string;
  effort: Effort;
}

export interface RouteRequest {
  agent: Agent;
  /** The accounts that failed in this turn, and the models that declined it. */
  exclude: readonly string[];
}

export type NoRoute = Omit<HeldWork, 'taskIds'>;
export type ChooseRoute = (services: Services, request: RouteRequest) => Route | NoRoute;

const demoRoute: Route = {
  engine: 'fake',
  account: {
    id: 'acc_demo',
    provider: 'compatible',
    label: 'Demo engine',
    auth: 'none',
    state: 'ok',
    priority: 0,
    enabled: true,
    detected: true,
    createdAt: 0,
  },
  modelId: `compatible:${fakeModel.model}`,
  model: fakeModel.model,
  modelName: fakeModel.name,
  effort: 'medium',
};

/** The one place where a turn gets its model. Until accounts and the router are built, there is only the fake engine. */
export function chooseRoute(services: Services, { exclude }: RouteRequest): Route | NoRoute {
  if (!services.engines.has('fake'))
    return { why: 'No AI model is connected, and this version cannot connect one yet.' };
  const failed = exclude.includes(demoRoute.account.id) || exclude.includes(demoRoute.modelId);
  return failed ? { why: 'No other account can run this work.' } : demoRoute;
}
