import { systemId } from '../../../../common/ids.ts';
import { paidFallbackAllowed } from '../../../../common/models/accounts/paid-use.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { isCliProvider } from '../../../../common/models/providers.ts';
import { pinnedRouting } from '../../../../common/models/routing-choice.ts';
import { categoryWords } from '../../../../common/models/work-categories.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Route } from '../../../../common/records/route.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import type { Services } from '../../../services.ts';
import { asksForModel } from '../model-stance.ts';
import type { EffectivePolicy, Pin } from '../policy/effective-policy.ts';
import { effectivePolicy, splitPolicy } from '../policy/effective-policy.ts';
import { AccountAccess } from '../pool/account-access.ts';
import { workPlan } from '../pool/account-terms.ts';
import type { Entry } from '../pool/candidate-pool.ts';
import { CandidatePool } from '../pool/candidate-pool.ts';
import type { Scoring } from '../pool/ranking.ts';
import type { RouteRequest } from '../route-request.ts';
import { workCategory } from '../work-category.ts';

/** All that one route is decided on. The steps of the ladder add to its last four fields. */
export interface Weighing {
  services: Services;
  request: RouteRequest;
  /** The runtime's own short call, not an agent's turn. */
  isHelper: boolean;
  policy: EffectivePolicy;
  scoring: Scoring;
  pool: CandidatePool;
  /** The Work or Decisions model of the settings. */
  settingsModel?: Pin;
  /** The agent asked for a model or a need. */
  asked: boolean;
  /** What it is on now: the id, the model where the catalog has it, and its entry where it can run. */
  current: { id?: string; model?: CatalogModel; entry?: Entry };
  medians: ReadonlyMap<string, number>;
  find(name: string | undefined): CatalogModel | undefined;

  /** Why something that the agent wanted cannot run. */
  note?: string;
  /** Why the first pinned model cannot run. */
  pinNote?: string;
  /** The cost of a pinned model that only lacked an account. */
  costCap?: number;
  /** The pool's entries under that cap. */
  capped?: Entry[];
}

/** What a step answers. */
export interface Choice {
  entry: Entry;
  by: Route['by'];
  reason: string;
  /** The effort of the agent's last turns carries over. */
  keepEffort?: boolean;
  /** Has the last word on the effort. */
  adjustEffort?(effort: Effort): Effort;
  /** Set by the step that knows better than the stance whether this only stands in. */
  standIn?: boolean;
}

export type Step = (weighing: Weighing) => Choice | undefined;

export function startWeighing(
  services: Services,
  request: RouteRequest,
  accounts: readonly Account[],
  medians: Weighing['medians'],
): Weighing {
  const { agent, mode, previous, needs, exclude } = request;
  const { routing } = services.settings.get();
  const isHelper = agent.id === systemId;
  const policy = splitPolicy(effectivePolicy(services.kv, agent), request);
  const category = workCategory(mode.category, request.text);
  const access = new AccountAccess({
    accounts,
    allowPaid: paidFallbackAllowed({ routing }),
    now: services.clock.now(),
    exclude,
    workPlan: isHelper ? undefined : workPlan(routing, accounts),
  });
  const index = services.catalog.index();
  const pool = new CandidatePool(index, access, { category, policy, needs, minTier: mode.minTier }, services.engines);
  const find = (name: string | undefined) => (name ? index.findModel(name, access.byUsableAccount) : undefined);

  const asked = !isHelper && asksForModel(previous);
  const id = isHelper ? undefined : asked ? previous?.from : previous?.modelId;
  const model = find(id);
  return {
    services,
    request,
    isHelper,
    policy,
    scoring: { category, costMode: policy.costMode ?? routing.costMode, prefer: policy.prefer },
    pool,
    settingsModel: settingsModel(routing, isHelper),
    asked,
    current: { id, model, entry: model && pool.runs(model) },
    medians,
    find,
  };
}

export function entriesOf({ capped, pool }: Weighing): Entry[] {
  return capped ?? pool.entries;
}

/** A step's reason, closed by the kind of work. */
export function reasonOf({ scoring }: Weighing, ...parts: (string | undefined)[]): string {
  return [...parts, categoryWords(scoring.category)].filter(Boolean).join(' · ');
}

/** A choice that names a plan is no model: it only favours that plan. */
export function settingsModel(routing: Settings['routing'], isHelper: boolean): Pin | undefined {
  const modelId = pinnedRouting(routing, isHelper ? 'decision' : 'work');
  return modelId && !isCliProvider(modelId) ? { modelId, source: isHelper ? 'decision' : 'settings' } : undefined;
}
