import { servesWork } from '../../../common/models/models-for-use.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { accountServes, type CatalogModel } from '../../../common/records/catalog-model.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import type { Services } from '../../services.ts';
import { isDecisionEntry } from '../catalog/entries/model-functions.ts';
import { helperOrder, pickHelperModel, planAccountsWithHeadroom } from '../routing/helper/helper-default.ts';
import { accountAccess } from '../routing/pool/account-access.ts';
import { decisionRoute } from './decision-route.ts';
import { embeddingPaidNote, embeddingRoute } from './embedding-route.ts';

const localEmbedder = 'MiniLM-L12 multilingual';

export function modelUsesLine({ decision, embeddings }: { decision: string; embeddings: string }): string {
  return `Decisions: ${decision} · Search by meaning: ${embeddings} (settings.json routing.decision, routing.embeddings)`;
}

/** Which model makes the company's small judgements. */
export function decisionStatus(services: Services): string {
  const route = decisionRoute(services);
  if (route)
    return `${route.model} on ${accountName(services, route.account.id, route.account.provider)} (a decision model)`;

  const index = services.catalog.index();
  const pin = pinnedRouting(services.settings.get().routing, 'decision');
  const pinned = pin ? index.findModel(pin, (a, b) => Number(b.available) - Number(a.available)) : undefined;
  const ending = pin && !pinned?.available ? `; ${pin} is not available now` : '';
  const { model, accountId } = pinned?.available
    ? { model: pinned, accountId: pinned.accounts[0] }
    : (defaultDecisionModel(services) ?? {});
  if (!model) return `no model connected${ending}`;
  const lacking = index.available.some(isDecisionEntry) ? 'chosen' : 'connected';
  const kind = isDecisionEntry(model) ? 'a decision model' : `a chat model; no decision model ${lacking}`;
  return `${model.name} on ${accountName(services, accountId, model.provider)} (${kind}${ending})`;
}

/** Which model serves search by meaning. */
export function embeddingStatus(services: Services): string {
  const choice = pinnedRouting(services.settings.get().routing, 'embeddings');
  if (!choice) return 'off';
  const runsLocally = services.vectors.localPossible();
  const route = embeddingRoute(services, runsLocally);
  if (route?.kind === 'local') return `${localEmbedder} on this PC`;
  if (route) return `${route.model} on ${accountName(services, route.accountId, route.provider)}`;
  const why = embeddingPaidNote(services, runsLocally) ? 'not used while paid use is off' : 'not available now';
  return `${choice === 'local' ? localEmbedder : choice} is ${why}`;
}

function accountName({ accounts }: Services, id: string | undefined, provider: string): string {
  const account = id ? accounts.get(id) : undefined;
  return account ? cleanName(account.label, account.email) : provider;
}

/** What answers decisions while no model is chosen for them. */
function defaultDecisionModel(services: Services): { model: CatalogModel; accountId: string } | undefined {
  const access = accountAccess(services);
  const models = services.catalog.index().available.filter(servesWork);
  const plans = planAccountsWithHeadroom(access.accounts, access.now);
  const planOf = (model: CatalogModel) => plans.find((plan) => accountServes(plan, model));
  const onPlan = pickHelperModel(models.filter(planOf));
  const model = onPlan ?? models.filter((one) => access.accountsFor(one).length > 0).sort(helperOrder)[0];
  const account = model && (planOf(model) ?? access.accountsFor(model)[0]);
  return model && account && { model, accountId: account.id };
}
