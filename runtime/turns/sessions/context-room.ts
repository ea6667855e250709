import { asNumber, isPlainObject } from '../../../common/json.ts';
import { contextTokensOf } from '../../../common/records/catalog-model.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { answerRoom } from '../../models/http/context-size-error.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { offerLearnedTools } from '../../tools/offer/learned-tools.ts';
import { toolOffer } from '../../tools/offer/tool-offer.ts';
import { ownThread } from '../../visibility/companys-leader.ts';
import { writePrompt } from '../input/attempt-prompt.ts';
import { isLive, isPending, totalCost } from '../ledger/context-item.ts';
import { fitWindow } from '../ledger/fold/fit-window.ts';
import type { AttemptContext } from './attempt-context.ts';

const assumedWindow = 128_000;
/** Each step pays for the whole history, so the largest windows are not filled. */
const maxRoom = 200_000;
const minRoom = 1000;
/** The prompt is English prose. The ledger reckons 2 for any text, which leaves a turn room for its own calls. */
const promptCharsPerToken = 4;

/** The tokens of the model's window that a request may fill. */
export function usableWindow(context: AttemptContext): number {
  const { services, key } = context;
  const { route } = context.turn;
  const sessions = new EngineSessionStore(services.db);
  const own = sessions.get(key.agentId, key.thread, key.engine);
  const model = services.catalog.get(route.modelId);
  const window =
    (own?.model === route.modelId ? own.contextWindow : undefined) ??
    sessions.reportedWindow(key.engine, route.modelId) ??
    (model && contextTokensOf(model)) ??
    assumedWindow;
  return Math.min(withoutAnswer(window), services.ledger.windows.get(windowKey(context)) ?? window);
}

/** The tokens that the history may take, as the ledger counts them. */
export function historyRoom(context: AttemptContext): number {
  const room = Math.min(maxRoom, usableWindow(context) - promptTokens(context));
  const inputChars = context.input.flatMap(({ pieces }) => pieces).reduce((sum, { text }) => sum + text.length, 0);
  // An input that no window holds must not cost the agent all it knew.
  return Math.max(minRoom, room / 4, room - inputChars / promptCharsPerToken);
}

export async function foldToFit(context: AttemptContext, room: number): Promise<void> {
  const { services, store, turn } = context;
  await guardedAsync(services.log, 'texts not refreshed before a fold', () => services.texts.beforeFold());
  const before = totalCost(store.shown());
  services.db.tx(() => {
    store.remove(store.shown().filter(isLive));
    fitWindow(services, store, turn.runId, room);
  });
  turn.note({ compacted: 'fold', before, after: totalCost(store.shown()) });
}

/** Takes the marks made since the last turn as applied: the caller builds the engine's context anew. Says if there were any. */
export function applyMarks({ services, store }: AttemptContext): boolean {
  const items = store.inPlay();
  const pending = items.filter(isPending);
  if (pending.length === 0) return false;
  services.db.tx(() => {
    store.remove(items.filter((item) => isLive(item) && item.state !== 'hidden'));
    store.markApplied(pending);
  });
  return true;
}

/**
 * Nothing of the context is in a provider's cache any more, so the agent is offered the tools that it has learned. Parts
 * keep to the offer of the main thread, whose beginning they share.
 */
export async function renewOffer(context: AttemptContext): Promise<void> {
  const { services, turn, engine, store } = context;
  const { agent } = turn.work;
  if (store.thread !== ownThread(services, agent.id) || !offerLearnedTools(services, agent.id)) return;
  context.offer = toolOffer(services, { agent, mode: agent.mode }, engine.caps);
  context.prompt = await writePrompt(services, turn, context.offer.names);
}

/** Learns the window from an overflow, so that the next attempt folds. Says whether that can help. */
export function learnFromOverflow(context: AttemptContext, { error }: EngineResult): boolean {
  const overflow = error?.details?.overflow;
  if (!isPlainObject(overflow)) return false;
  const { services, store, turn } = context;
  const [held, needed] = [asNumber(overflow.held), asNumber(overflow.needed)];
  const shown = store.shown();
  const foldable = totalCost(shown.filter(({ runId, kind }) => runId !== turn.runId || kind === 'tool'));
  if (foldable <= (held && needed ? Math.max(0, needed - held) : 0)) return false;
  const fitted = promptTokens(context) + totalCost(shown) / 2;
  services.ledger.windows.learn(windowKey(context), Math.min(fitted, held ? withoutAnswer(held) : fitted));
  return true;
}

function windowKey({ key, turn: { route } }: AttemptContext): string {
  return [key.agentId, route.accountId, route.modelId].join('|');
}

function withoutAnswer(window: number): number {
  return window - Math.min(answerRoom, window / 8);
}

function promptTokens({ prompt, offer }: AttemptContext): number {
  return (prompt.stable.length + prompt.volatile.length + JSON.stringify(offer.native).length) / promptCharsPerToken;
}
