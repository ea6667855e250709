import { systemId } from '../../../../common/ids.ts';
import { paidFallbackAllowed } from '../../../../common/models/accounts/paid-use.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { categoryWords } from '../../../../common/models/work-categories.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Route } from '../../../../common/records/route.ts';
import type { Services } from '../../../services.ts';
import { asksForModel } from '../model-stance.ts';
import { type Bond, bondOf, mayStandIn } from '../policy/bond.ts';
import type { EffectivePolicy, Pin } from '../policy/effective-policy.ts';
import { effectivePolicy, settingsModel, splitPolicy } from '../policy/effective-policy.ts';
import { placesOfModels } from '../policy/former-homes.ts';
import { AccountAccess } from '../pool/account-access.ts';
import { workPlan } from '../pool/account-terms.ts';
import type { Entry } from '../pool/candidate-pool.ts';
import { CandidatePool } from '../pool/candidate-pool.ts';
import type { Scoring } from '../pool/ranking.ts';
import type { RouteRequest } from '../route-request.ts';
import { workCategory } from '../work-category.ts';

/** All that one route is decided on. The steps of the ladder add to its last four fields. */
export interface Weighing {
  services: Pick<Services, 'settings' | 'agents' | 'router'>;
  request: RouteRequest;
  /** The runtime's own short call, not an agent's turn. */
  isHelper: boolean;
  policy: EffectivePolicy;
  scoring: Scoring;
  pool: CandidatePool;
  /** The Work or Decisions model of the settings. */
  settingsModel?: Pin;
  /** A model that may not be replaced without the person's yes. */
  bond?: Bond;
  bound?: Route['bound'];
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
  services: Pick<Services, 'clock' | 'kv' | 'settings' | 'accounts' | 'agents' | 'engines' | 'catalog' | 'router'>,
  request: RouteRequest,
  accounts: readonly Account[],
  medians: Weighing['medians'],
): Weighing {
  const { agent, mode, previous, needs, exclude } = request;
  const { routing } = services.settings.get();
  const isHelper = agent.id === systemId;
  const ownPolicy = effectivePolicy(services.kv, agent);
  const policy = splitPolicy(ownPolicy, request);
  const pinned = settingsModel(routing, isHelper);
  const category = workCategory(mode.category, request.text);
  const accessTo = (nearby?: boolean) =>
    new AccountAccess({
      accounts,
      nearby,
      allowPaid: paidFallbackAllowed({ routing }),
      now: services.clock.now(),
      exclude,
      workPlan: isHelper ? undefined : workPlan(routing, accounts),
    });
  const index = services.catalog.index();
  const findAny = (name: string) => index.findModel(name, accessTo().byUsableAccount);
  const facts = {
    request,
    policy: ownPolicy,
    settingsModel: isHelper ? undefined : pinned,
    places: placesOfModels(services),
    find: findAny,
  };
  let bond = bondOf(facts);
  let isNearby = request.nearby || bond?.nearby;
  let access = accessTo(isNearby);
  const isAway = !(bond?.model && access.entryOf(bond.model));
  if (bond && isAway && mayStandIn(services.kv, agent.id, bond)) {
    [bond, isNearby, access] = [undefined, false, accessTo()];
  }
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
    settingsModel: pinned,
    bond,
    bound: bond?.by === 'pick' ? 'model' : isNearby ? 'nearby' : undefined,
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
