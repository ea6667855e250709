import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { modelMethods } from '../../../common/methods/models.ts';
import { canBeOff, modelUses } from '../../../common/models/model-uses.ts';
import { routingOf } from '../../../common/models/routing-choice.ts';
import { routingForUse } from '../../../common/models/routing-for-use.ts';
import { isTrustedScope } from '../../../common/rpc.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { abilitiesReport } from '../../models/abilities/abilities-report.ts';
import { ownPolicy } from '../../models/routing/policy/effective-policy.ts';
import { setModelPolicy } from '../../models/routing/policy/set-model-policy.ts';
import { modelUsesReport } from '../../models/uses/model-uses-report.ts';
import { changeModels, changeModelsIfInReach } from '../../sync/far/agent-models.ts';
import { agentStanding } from '../../turns/route/route-plan.ts';
import { ownThread } from '../../visibility/companys-leader.ts';
import { modelForColleague } from '../../visibility/records-for-others.ts';
import { requireColleague, signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listModels: Handler<'models.list'> = async ({ refresh, look }, { services: { catalog, log } }) => {
  if (refresh) await catalog.refresh({ force: true });
  else if (look) void guardedAsync(log, 'models not looked for', () => catalog.look('all'));
  return catalog.list();
};

/** A colleague picks a model for dictation only, and learns nothing of the accounts. The owner alone has new ones looked for. */
const listModelsForColleague: Handler<'models.list'> = ({ refresh: _refresh, look: _look }, context) => {
  requireColleague(context);
  const { settings, catalog } = context.services;
  if (routingOf(settings.get().routing, 'stt') === 'off') return [];
  return catalog
    .list()
    .filter(({ functions }) => functions?.includes('stt'))
    .map(modelForColleague);
};

const previewRoute: Handler<'routing.preview'> = ({ agentId, conversationId, text, mode, ignorePin }, { services }) => {
  const agent = services.agents.require(agentId);
  const modelPolicy = ignorePin && !conversationId ? { ...agent.modelPolicy, pin: undefined } : agent.modelPolicy;
  return services.router.route({
    agent: { ...agent, modelPolicy },
    mode: services.modes.get(mode ?? agent.mode),
    text,
    conversationId,
    ...(conversationId && agentStanding(services, agentId, { thread: ownThread(services, agentId) })),
  });
};

const setUse: Handler<'models.setUse'> = (params, { services }) => {
  const use =
    modelUses.find((known) => known === params.use) ?? throwBadRequest(`use is one of ${modelUses.join(', ')}.`);
  const value = params.value.trim() || throwBadRequest("value is a value from the use's choices (models.uses).");
  if (value === 'off' && !canBeOff(use)) throwBadRequest(`${use} cannot be turned off.`);

  const { download, ...patch } = routingForUse(use, value, services.localSpeech.offers());
  services.settings.update(patch);
  if (download) {
    const pull = () => services.localSpeech.pull(download);
    void guardedAsync(services.log, 'local model download did not start', pull, { model: download });
  }
  return modelUsesReport(services);
};

const setPolicy: Handler<'models.setPolicy'> = async (
  { agentId, conversationId, policy: given, keep, now },
  context,
) => {
  const { services, scope } = context;
  const isStartModel = agentId !== undefined && conversationId === undefined;
  if ((now || keep) && !isStartModel) rejectParam(now ? 'now' : 'keep', "only with an agent's start model");
  const policy = keep && agentId ? { ...ownPolicy(services.agents.require(agentId)), ...dropUndefined(given) } : given;
  if (!agentId && !conversationId && (policy.costMode || policy.pin) && !isTrustedScope(scope)) {
    throw new OstrelError(
      'forbidden',
      'The model choice for all agents can only be changed on the PC (Settings › Models).',
      {
        details: { key: policy.costMode ? 'costMode' : 'pin' },
      },
    );
  }
  setModelPolicy(services, { agentId, conversationId }, policy, signerOfCall(context));
  // Else the agent goes over to its pinned model with its next context.
  const { pin: modelId } = now && agentId ? ownPolicy(services.agents.require(agentId)) : {};
  if (agentId && modelId) await changeModelsIfInReach(services, agentId, { step: 'go-over', modelId });
  return { ok: true };
};

const letOther: Handler<'models.letOther'> = async ({ agentId, conversationId }, { services }) => {
  await changeModels(services, agentId, { step: 'let-other', conversationId });
  return { ok: true };
};

export const registerModelsRpc = registrar(modelMethods, {
  'models.list': { agent: 'open', run: listModels, forColleague: listModelsForColleague },
  'models.uses': { agent: 'open', secure: true, run: (_, { services }) => modelUsesReport(services) },
  'models.setUse': { agent: 'setup', secure: true, run: setUse },
  'models.setPolicy': { agent: 'setup', run: setPolicy },
  'models.letOther': { agent: 'person', lasts: false, run: letOther },
  'routing.preview': { agent: 'open', run: previewRoute },
  'abilities.status': { agent: 'open', run: (_, { services }) => abilitiesReport(services) },
  'spend.list': { agent: 'open', secure: true, run: (filter, { services }) => services.spend.list(filter) },
});
