import { throwBadRequest } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { sourceKind } from '../../../../common/models/accounts/source-kind.ts';
import { specialUses } from '../../../../common/models/special-uses.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { ownPolicy } from '../../../models/routing/policy/effective-policy.ts';
import { accountAccess } from '../../../models/routing/pool/account-access.ts';
import type { Services } from '../../../services.ts';

export interface PinWish {
  /** Absent for automatic. */
  id?: string;
  note?: string;
}

export async function pinModel(services: Services, given: string): Promise<PinWish> {
  const text = given.trim();
  if (!text || text.toLowerCase() === 'auto') return {};
  if (services.catalog.list().length === 0) await services.catalog.refresh();
  const [best, ...rest] = rankedMatches(services, text);
  const named = `"${cutText(text, 80)}"`;
  if (!best) throwBadRequest(`Unknown model ${named}. models.list shows the models I can pin; pass one of its ids.`);
  const { model, uses, usable } = best;
  if (uses) {
    throwBadRequest(
      `${model.name} is a specialist model (${uses.join(', ') || 'not for agent work'}) and cannot run an agent. models.list shows the models that can.`,
    );
  }
  const others = rest.flatMap((match) => (match.uses ? [] : match.label)).join(', ');
  const note = joined(' ', [
    others &&
      `Several models match ${named}: pinned ${best.label}; also ${others}. Pass one of those ids to pin it instead.`,
    !usable && `${model.name} has no usable account right now; routing uses another model until it has one.`,
  ]);
  return { id: model.id, note: note || undefined };
}

function rankedMatches(services: Services, text: string) {
  const access = accountAccess(services);
  const matches = services.catalog.index().matchModels(text, access.byUsableAccount);
  return matches
    .map((model) => {
      const [account] = access.accountsFor(model);
      const uses = specialUses(model);
      const source = sourceKind(model, account ?? access.enabledFor(model)[0]);
      const rank = (uses ? 4 : 0) + (account ? 0 : 2) + (source === 'API key' ? 1 : 0);
      return { model, uses, usable: account !== undefined, label: `${model.id} (${source})`, rank };
    })
    .sort((a, b) => a.rank - b.rank);
}

/** The policy with a new effort or pin; what is not given stays. */
export function changedPolicy(agent: Agent, effort: string | undefined, pin: PinWish | undefined): JsonObject {
  return { ...ownPolicy(agent), ...(effort && { effort }), ...(pin && { pin: pin.id }) };
}
