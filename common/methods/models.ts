import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { effortLevels } from '../models/effort-levels.ts';
import { modelTiers, tierIndex } from '../models/model-tiers.ts';
import type { Ability } from '../records/ability.ts';
import type { CatalogModel } from '../records/catalog-model.ts';
import type { ModelUseEntry } from '../records/model-use-entry.ts';
import type { Route } from '../records/route.ts';
import type { SpendEntry } from '../records/spend-entry.ts';
import { costModes } from '../settings/choices.ts';
import { instantField } from './instant-field.ts';
import { method, reading, repeatable, skip } from './method.ts';

const isModelId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9][\w.:@/+-]{0,199}$/.test(value);

const modelId = is.field({ type: 'string' }, (params, key) => {
  const value = params[key];
  return isModelId(value) ? value : rejectParam(key, 'a model id');
});

const modelIds = is
  .texts(50, 200)
  .map((ids, key) => (ids.every(isModelId) ? ids : rejectParam(key, 'a list of model ids')));

const policy = is
  .record({
    pin: modelId.maybe(),
    effort: is.oneOf(effortLevels).maybe(),
    floorTier: is.oneOf(modelTiers).maybe(),
    ceilingTier: is.oneOf(modelTiers).maybe(),
    costMode: is.oneOf(costModes).maybe(),
    prefer: modelIds.maybe(),
    avoid: modelIds.maybe(),
    // Taken so that a stored policy can be sent back as it is.
    pinBy: is.anything(),
  })
  .map(({ pinBy: _, ...given }) =>
    given.ceilingTier && tierIndex(given.floorTier) > tierIndex(given.ceilingTier)
      ? rejectParam('floorTier', 'a tier not above ceilingTier')
      : given,
  );

export const modelMethods = {
  'models.list': reading<CatalogModel[]>().takes(
    'Lists the models of all accounts; refresh asks the accounts anew, look only those that answer at once, for events to tell.',
    { refresh: is.boolean.maybe(), look: is.boolean.maybe() },
  ),
  'models.uses': reading<ModelUseEntry[]>().takesOnly('What serves each use of models now, and the choices for it.'),
  'models.setUse': repeatable<ModelUseEntry[]>().takesOnly('Picks what serves one use of models.', {
    use: is.text(20).bounded(),
    value: is.text(300, { allowEmpty: true }).bounded(),
  }),
  'models.setPolicy': method().takesOnly('Sets the model policy of all agents, of one, or of one in a chat.', {
    agentId: is.agentId.maybe(),
    conversationId: is.id.maybe(),
    policy,
    keep: is.boolean.maybe().about("Of an agent's policy, what is left out stays. A pin of auto takes the pin away."),
    now: is.boolean.maybe(),
  }),
  'models.letOther': repeatable().takesOnly(
    'Lets another model do the work that waits for the one the person chose: the lines of that chat, else all of it.',
    { agentId: is.agentId, conversationId: is.id.maybe() },
  ),
  'routing.preview': reading<Route>().takesOnly(
    'The model, account and effort an agent would get for a text, and why.',
    {
      agentId: is.agentId,
      conversationId: is.id.maybe(),
      text: is.lines(20_000, { allowEmpty: true }).maybe(),
      mode: is.text(80).maybe(),
      ignorePin: is.boolean.maybe(),
    },
  ),
  'abilities.status': reading<Ability[]>().takesOnly('What the company can do right now beyond chatting.', {}),
  'spend.list': reading<SpendEntry[]>().takesOnly('What agents cost or spent on this PC, newest first.', {
    agentId: is.agentId.maybe(),
    since: instantField.maybe(),
    limit: is.integer(1, 1000).maybe(),
    skip,
  }),
};
