import { is } from '../../../../common/fields/is.ts';
import { effortLevels } from '../../../../common/models/effort-levels.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { takesTemperature } from '../../../engines/takes-temperature.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { clearNextModel, setNextRoute, setNextTaskRoute } from '../../next-model.ts';
import { ownPolicy } from '../../routing/policy/effective-policy.ts';
import { type NeedKind, needKinds } from '../../routing/route-request.ts';
import { type ModelSetArgs, readWish, type Wish } from './read-wish.ts';
import { type WeighedWish, weighWish } from './weigh-wish.ts';
import { modelName, wishAnswer } from './wish-answer.ts';

const needPhrases: Record<NeedKind, string> = {
  stronger: 'a stronger model',
  cheaper: 'a cheaper model',
  faster: 'a faster model',
  vision: 'a model that reads images',
  long_context: 'a longer context',
};

export const setModelTool = defineTool({
  name: 'model.set',
  description:
    'Sets the effort or temperature for my next turn or a task, and the model I settle on. Another model rereads my whole context, so it runs from my next context (after a fold or an hour of rest), or at once with now: true; it stays my model until I, my lead or the person names another, and auto gives it back to my kind of work.',
  fields: {
    need: is.oneOf(needKinds).maybe(),
    model: is
      .text()
      .maybe()
      .about('An id from models.list, cheap / strong, or auto: my kind of work settles it again.'),
    effort: is.oneOf(effortLevels).maybe(),
    temperature: is.number(0, 2).maybe().about('0–2; only models that take one.'),
    for: is
      .oneOf(['next_step', 'task'])
      .maybe()
      .about('next_step (default) or task: its effort and temperature on every turn of it until done.'),
    task: is.text(120).schema({ minLength: 1 }).maybe().about("Default this turn's task."),
    now: is.boolean.maybe().about('true: my running turn goes on with it, else a new turn at once.'),
    reason: is.text(300).maybe(),
  },
  category: 'think',
  // A colleague may choose what the agent thinks with, as they may tell it how to work for them.
  does: 'adds',
  shows: 'theirs',
  ownersAlone: true,
  needs: {},
  reaches: 'nobody',
  describe({ need, model, effort, temperature, for: scope, task, now }) {
    const when = task ? `Task ${task}` : scope === 'task' ? 'This task' : 'Next step';
    const target = need ? needPhrases[need] : model || 'same model';
    const more = [effort, temperature !== undefined && `temperature ${temperature}`, now && 'now'].filter(Boolean);
    return reversibleEffect(oneLine(`${when} on ${target} ${more.join(' ')}`));
  },
  run: setModel,
});

async function setModel(args: ModelSetArgs, context: ToolContext) {
  const { services, agent, runId, split } = context;
  const wish = readWish(args, context);
  const weighed = await weighWish(wish, context);
  storeWish(wish, weighed, context);

  const { route, chosen, currentId, cannotRun } = weighed;
  const { temperature } = wish;
  const modelId = route?.modelId ?? (cannotRun ? undefined : chosen?.id) ?? currentId;
  const runs = { modelId, name: modelName(services, modelId), effort: route?.effort ?? weighed.effort };
  const model = modelId ? services.catalog.get(modelId) : undefined;
  const temperatureTaken =
    temperature !== undefined && (!model || takesTemperature(model.engine, model.model, runs.effort ?? 'medium'));
  const otherWork = !!wish.task && wish.task.id !== context.taskId;
  const label = [
    runs.name ?? 'the requested model',
    runs.effort,
    temperature !== undefined && `temperature ${temperature}`,
  ];
  const note = `I switched to ${label.filter(Boolean).join(' · ')} (model.set now) – I continue my work where I stopped; what I did so far is kept.`;
  const atOnce = (wish.now || !!split) && !cannotRun && !otherWork;
  const continued =
    atOnce &&
    services.turns.continueNow(agent.id, runId, note, temperatureTaken ? undefined : { modelId, effort: runs.effort });
  return wishAnswer({ ...weighed, wish, context, runs, temperatureTaken, otherWork, continued });
}

function storeWish(wish: Wish, { chosen, effort, currentId }: WeighedWish, context: ToolContext): void {
  const { services, agent, split } = context;
  const { kv, clock } = services;
  const { task, temperature, reason, need, auto } = wish;
  const at = clock.now();
  if (task) {
    const given = reason ? `given by me: ${reason}` : 'given by me';
    setNextTaskRoute(kv, agent.id, task.id, { effort, temperature, reason: given, at });
  }
  // A part of split work has no next turn, and does not speak for the whole agent.
  if (split) return;
  const model = chosen && { modelId: chosen.id, need, from: need && currentId, now: wish.now || undefined };
  setNextRoute(kv, agent.id, { ...model, ...(!task && { effort, temperature }), reason, at });
  if (auto) clearNextModel(kv, agent.id);
  if (auto || chosen) {
    guarded(services.log, 'my start model not written', () => writeStartModel(services, agent.id, chosen?.id), {
      agentId: agent.id,
    });
  }
}

/** Without a model it takes the start model away, but only one that the agent had set itself. */
function writeStartModel({ agents }: Services, agentId: string, modelId: string | undefined): void {
  const policy = ownPolicy(agents.require(agentId));
  if (modelId || policy.pinBy?.self) agents.update(agentId, { modelPolicy: { ...policy, pin: modelId } }, agentId);
}
