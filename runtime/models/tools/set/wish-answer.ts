import { dropUndefined } from '../../../../common/columns.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { temperatureNote } from '../../../engines/takes-temperature.ts';
import type { Services } from '../../../services.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { personName } from '../../../visibility/member-names.ts';
import { chatModelHint } from '../../chat-model-choice.ts';
import { ownPolicy } from '../../routing/policy/effective-policy.ts';
import { needRules } from '../../routing/pool/needs.ts';
import { effortRange } from '../list/model-words.ts';
import type { Wish } from './read-wish.ts';
import type { WeighedWish } from './weigh-wish.ts';

/** A wish, and what came of it. */
interface SetOutcome extends WeighedWish {
  wish: Wish;
  context: ToolContext;
  /** The model that will run. */
  runs: { modelId?: string; name?: string; effort?: Effort };
  /** A temperature was asked that reaches the model. */
  temperatureTaken: boolean;
  /** The wish is for a task other than the turn's. */
  otherWork: boolean;
  continued: boolean;
}

export function modelName({ catalog }: Services, id: string | undefined): string | undefined {
  return id ? (catalog.index().findModel(id)?.name ?? id) : undefined;
}

/** Tells the agent exactly what changed, and from when. */
export function wishAnswer(outcome: SetOutcome) {
  const { wish, context, runs, route, currentId, temperatureTaken, continued } = outcome;
  const { split } = context;
  const current = modelName(context.services, currentId) ?? 'my model';
  const temperature = !split || wish.task || continued ? wish.temperature : undefined;
  const isIgnored = temperature !== undefined && !temperatureTaken;
  const stays = route?.modelId === currentId ? wish.need : undefined;
  const effort = outcome.effort ?? runs.effort;
  return dropUndefined({
    ok: true,
    model: runs.name,
    modelId: runs.modelId,
    effort: runs.effort,
    effortNote: effortNote(outcome),
    temperature,
    temperatureNote: isIgnored
      ? `${runs.name ?? 'This model'} samples at its own setting – ${temperatureNote}.`
      : undefined,
    appliesTo: appliesTo(outcome, current),
    suggestion: suggestion(outcome),
    instead: instead(outcome),
    now: wish.now || split ? nowText(outcome, current) : undefined,
    stays:
      stays && `${capitalized(needRules[stays].noFit)}: I stay on ${current}${effort ? ` at effort ${effort}` : ''}.`,
  });
}

function effortNote({ wish: { effort }, context, runs }: SetOutcome): string | undefined {
  const levels = context.services.catalog.get(runs.modelId ?? '')?.efforts ?? [];
  if (!effort || levels.length === 0 || levels.includes(effort)) return undefined;
  return `${runs.name} has no effort ${effort}, only ${effortRange(levels)}: it runs at ${runs.effort}.`;
}

function appliesTo(outcome: SetOutcome, current: string): string {
  const { wish, context, effort, continued } = outcome;
  const inPart = continued ? "this part's turn" : 'nothing – this part goes on as it is';
  const untilDone = wish.task && `every turn on task ${wish.task.id} until it is done, in whichever chat it runs`;
  const scope = untilDone ?? (context.split ? inPart : 'next turn');
  const sentence = modelSentence(outcome, current);
  if (!sentence) return scope;
  if (wish.temperature !== undefined) return `${sentence}; its effort and temperature: ${scope}`;
  return effort ? `${sentence}; its effort: ${scope}` : sentence;
}

function modelSentence({ wish, context, runs, chosen, currentId, cannotRun }: SetOutcome, current: string) {
  const { services, agent, split } = context;
  if (split) return undefined;
  if (wish.auto) {
    const { pin, pinBy } = ownPolicy(services.agents.require(agent.id));
    return pin && !pinBy?.self
      ? `my own choice is gone; my start model stays ${modelName(services, pin)}, set by ${pinBy?.name ?? 'the person or my lead'}, from my next context`
      : `my kind of work settles my model again – ${runs.name ?? 'the model it picks'} from my next context`;
  }
  if (!chosen || cannotRun || wish.now || chosen.id === currentId) return undefined;
  return `${chosen.name} runs from my next context (after a fold or an hour of rest) and stays my model until I, my lead or the person names another; until then I stay on ${current}; now: true moves me at once`;
}

/** Says so when the agent sets something other than what the person picked in the composer. */
function suggestion({ wish: { task, temperature }, context, chosen, effort }: SetOutcome): string | undefined {
  const { services, agent, conversationId } = context;
  const chatId = task ? task.conversationId : conversationId;
  const hint = chatId ? chatModelHint(services, chatId, agent.id) : {};
  const words = (model?: string, level?: Effort, heat?: number) => [
    model,
    level && `effort ${level}`,
    heat === undefined ? undefined : `temperature ${heat}`,
  ];
  const theirs = words(modelName(services, hint.pin), hint.effort, hint.temperature);
  const mine = words(chosen?.name, effort, temperature);
  if (!theirs.some((pick, place) => pick && mine[place] && pick !== mine[place])) return undefined;
  const joined = (picks: typeof mine) => picks.filter(Boolean).join(' · ');
  const where = task && chatId !== conversationId ? ` in the chat of task ${task.id}` : '';
  return `${capitalized(personName(services))} picked ${joined(theirs)} for their newest message${where} – I take ${joined(mine)} for ${task ? `task ${task.id}` : 'this step'}.`;
}

function instead({ cannotRun, route, noRoute, chosen, runs, context }: SetOutcome): string | undefined {
  if (!cannotRun) return undefined;
  if (!route) {
    const why = `No model can run this right now: ${noRoute}`;
    return context.split ? why : `${why} ${chosen?.name} stays my model and runs from my next context once it can run.`;
  }
  const why = capitalized(route.reason.split(' · ')[0] ?? '');
  return context.split
    ? `${why}. This part goes on as it is.`
    : `${why}. I go on with ${runs.name} · ${route.effort}; ${chosen?.name} stays my model and runs from my next context once it can run.`;
}

function nowText(
  { wish, context, chosen, cannotRun, otherWork, continued, temperatureTaken }: SetOutcome,
  current: string,
): string {
  if (cannotRun) return `my running turn stays on ${current}`;
  if (otherWork) {
    const what = chosen ? 'the model runs my next turn, its effort the next turn' : 'it applies from the next turn';
    return `my running turn is on other work – ${what} on task ${wish.task?.id}`;
  }
  if (context.split) {
    if (continued)
      return 'the new model takes over from my next step in this part – a part with no step left ends on the model it has';
    const why = temperatureTaken
      ? 'a running turn keeps its temperature (model.set without one tries the model and effort inside it)'
      : 'a part takes a new model inside its turn on the same engine and account, where that engine switches mid-turn';
    return `my running turn stays on ${current} – ${why}; a part has no next turn, so I go on as I am`;
  }
  if (!continued) return 'cannot switch inside this turn – it applies from my next turn';
  return temperatureTaken
    ? 'my work continues at once in a new turn with it'
    : 'the new model takes over from my next step – or from my next turn, when this one has none left; on another engine my work goes on at once in a new turn on it';
}
