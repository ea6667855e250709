import { errorText } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { atOnce } from '../../../machine/in-turns.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import { rebuiltFailure } from '../../engines/contract/engine-errors.ts';
import type { EngineResult, InputItem, SessionRef, SystemPrompt } from '../../engines/contract/engine-request.ts';
import type { RebuildProbe } from '../../engines/contract/session-requests.ts';
import { rebuiltContextHeadings } from '../../org/agent-texts/lines/escape-lines.ts';
import { joinSections } from '../../prompts/sections/prompt.ts';
import { type EngineSession, EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import type { ToolOffer } from '../../tools/offer/tool-offer.ts';
import { attemptPrompt } from '../input/attempt-prompt.ts';
import { hasMissedTurns, isPending, totalCost } from '../ledger/context-item.ts';
import { historyItems } from '../ledger/history/history-items.ts';
import { missedText, recordText } from '../ledger/history/record-text.ts';
import { turnFolder } from '../presence/work-folder.ts';
import type { AttemptContext } from './attempt-context.ts';
import { applyMarks, foldToFit, historyRoom, renewOffer, usableWindow } from './context-room.ts';
import type { AttemptSession } from './open-session.ts';
import {
  modeChangeNote,
  promptKeyOf,
  stableChanges,
  textsByName,
  volatileChanges,
  withToldLacks,
} from './prompt-changes.ts';
import { goOnNote, unrecordedInput } from './repeated-input.ts';
import {
  clearVolatileSent,
  readMissed,
  readSessionStart,
  readTurnMarks,
  readVolatileSent,
  reofferTools,
  type SessionStart,
  saveMissed,
  saveSessionStart,
  saveTurnMarks,
  saveVolatileSent,
  type TurnMark,
  type VolatileSent,
} from './session-records.ts';

// A fold of recent items need not cost the whole session: what came before them stays in the provider's cache.

const maxMarks = 30;

/** For each engine, by version. */
const probes = new WeakMap<Engine, Map<string, RebuildProbe>>();

/** For an engine that keeps the conversation itself. The ledger is read only to start a new session from. */
export async function openKeptSession(context: AttemptContext): Promise<AttemptSession> {
  const { services, turn, key, record } = context;
  const { kv, clock, modes } = services;
  const { agentId, thread, engine } = key;
  const { mode } = turn.work.agent;
  const sessions = new EngineSessionStore(services.db);
  const stored = sessions.get(agentId, thread, engine);
  const resumed = await resumableSession(context, stored);
  if (!resumed) await renewOffer(context);
  // The session that this turn has just lost may have been a rebuilt one.
  const mayRebuild =
    !resumed && !services.runs.items(turn.runId, { kinds: ['note'] }).some(({ data }) => data.sessionDropped);
  const rebuilt = mayRebuild ? await rebuildSession(context, (stored?.generation ?? 0) + 1) : undefined;
  const seed = resumed || rebuilt ? undefined : recordText(services, agentId, thread, historyRoom(context));
  const missedFrom = readMissed(kv, key, resumed?.ref);
  const missed = missedFrom === undefined ? undefined : missedText(services, key, missedFrom, historyRoom(context));
  const { system, offer, start, sent, told, tellsOfStable } = sessionPrompt(context, resumed);

  // The lines of a run that was cut off come again: its program may have died before it kept them.
  const unrecorded = unrecordedInput(context);
  // A new session has all that is recorded.
  const hasRecord = !resumed;
  const notes = [
    resumed?.mode && resumed.mode !== mode && modeChangeNote(services, resumed.mode, modes.get(mode)),
    seed && `${seed}\n\n${rebuiltContextHeadings.news}`,
    missed && `${missed}\n\n${rebuiltContextHeadings.news}`,
    !hasRecord && unrecorded !== context.input && goOnNote,
  ].flatMap((text): InputItem | [] => (text ? { type: 'text', text } : []));
  const [first] = record.open(unrecorded.flatMap(({ pieces }) => pieces));

  const logged = (failure: string, step: () => void) => guarded(services.log, failure, step, { runId: turn.runId });
  let current: SessionRef | undefined = resumed ?? rebuilt;
  const save = (session: SessionRef, result?: EngineResult) => {
    const same = resumed?.ref === session.ref ? resumed : undefined;
    const isTold = !same || result?.stop === 'done';
    current = session;
    sessions.save({
      agentId,
      conversationId: thread,
      engine,
      accountId: turn.route.account.id,
      ref: session.ref,
      generation: session.generation,
      cursorSeq: turn.steering.reading?.lastSeq ?? 0,
      contextTokens: result?.contextTokens ?? same?.contextTokens,
      model: turn.route.modelId,
      promptKey: isTold ? start.key : same.promptKey,
      mode: isTold ? mode : same.mode,
      updatedAt: clock.now(),
    });
    const window = result?.contextWindow;
    if (window)
      logged('storing the context window failed', () => sessions.setContextWindow(agentId, thread, engine, window));
    if (isTold) saveSessionStart(kv, key, start, clock.now());
  };
  if (rebuilt) save(rebuilt);

  let compacted = false;
  let lacks = missedFrom;
  return {
    request: {
      system,
      tools: offer.native,
      input: [...notes, ...(hasRecord ? unrecorded : context.input).map(({ item }) => item)],
      session: current && { ref: current.ref, generation: current.generation, contextTokens: resumed?.contextTokens },
    },
    hub: offer.hub,
    onEvent(event) {
      if (event.type === 'session') save(event);
      else if (event.type === 'compacted') compacted = true;
      else if (lacks !== undefined && resumed && (event.type === 'text' || event.type === 'tool_start')) {
        // It was read: a crash from here on must not bring it again.
        lacks = undefined;
        saveMissed(kv, key, resumed.ref, undefined, clock.now());
      }
    },
    close(given, toolCalls) {
      const ended = rebuilt && toolCalls === 0 ? rebuiltFailure(given) : given;
      const session = ended.session ?? current;
      const result = session ? withOwnCost(ended, resumed?.costTotal, session.ref) : ended;
      if (ended.error?.code === 'conflict' && ended.error.details?.rebase) {
        logged('dropping the ended session failed', () => sessions.remove(agentId, thread, engine, clock.now()));
        turn.note({ sessionDropped: 'ended' });
        return { result, again: toolCalls === 0 && Boolean(resumed ?? rebuilt) };
      }
      // A new session that failed may never have read its seed.
      if (seed && ended.stop !== 'done' && toolCalls === 0) sessions.remove(agentId, thread, engine, clock.now());
      else if (session) save(session, ended);
      // The lines of a turn that failed come again by themselves.
      const own = ended.stop === 'interrupted' ? first?.order : undefined;
      const lacksFrom = ended.unread ? (missedFrom ?? own) : undefined;
      if (session && (missedFrom ?? lacksFrom) !== undefined) saveMissed(kv, key, session.ref, lacksFrom, clock.now());
      const usd = ended.usage?.costUsd;
      if (session && usd !== undefined) sessions.setCostTotal(agentId, thread, engine, { usd, ref: session.ref });
      compacted ||= ended.compacted === true;
      const mustStay = !resumed || notes.length > 0 || tellsOfStable || compacted;
      const mark = { turn: ended.session?.turn, from: first?.order, sections: told?.sections, mustStay };
      if (session) markTurn(context, session.ref, mark);
      if (compacted) clearVolatileSent(kv, key);
      else if (session && ended.stop === 'done') saveVolatileSent(kv, key, session.ref, sent, clock.now());
      return { result };
    },
  };
}

/** The stored session, if the turn may go on in it. Else it is removed, and the ledger made to fit a new one. */
async function resumableSession(
  context: AttemptContext,
  stored: EngineSession | undefined,
): Promise<EngineSession | undefined> {
  const { services, turn, store, key } = context;
  const room = historyRoom(context);
  const renewal = stored && (await whyRenewed(context, stored, room));
  if (stored && !renewal) return stored;

  const isFull = renewal === 'context' || totalCost(store.shown()) > room;
  const reverted = stored && renewal === 'fold' && !isFull ? await revertSession(context, stored) : undefined;
  if (!reverted) {
    if (renewal) turn.note({ sessionRenewed: renewal });
    new EngineSessionStore(services.db).remove(key.agentId, key.thread, key.engine, services.clock.now());
    clearVolatileSent(services.kv, key);
    if (isFull) await foldToFit(context, room);
  }
  applyMarks(context);
  return reverted;
}

async function whyRenewed(context: AttemptContext, stored: EngineSession, room: number): Promise<string | undefined> {
  const { services, turn, engine, store } = context;
  const { account } = turn.route;
  if (stored.accountId !== account.id) return 'account';
  const mayResume = () => engine.managedResume?.(account, stored.ref) ?? true;
  if (!(await guardedAsync(services.log, 'session not checked', mayResume))) return 'managed-shell';
  const items = store.inPlay();
  if (hasMissedTurns(items, engine.id)) return 'engine';
  // The engine's own count decides. The ledger's, which is about twice as high, bounds an engine that gives none.
  if ((stored.contextTokens ?? 0) > usableWindow(context) || totalCost(items) > 2 * room) return 'context';
  return items.some(isPending) ? 'fold' : undefined;
}

/** Takes the session back to before the first turn that a fold has changed, and puts the rest in as it now stands. */
async function revertSession(context: AttemptContext, stored: EngineSession): Promise<EngineSession | undefined> {
  const { services, turn, store, key } = context;
  const { kv, clock, db } = services;
  const marks = readTurnMarks(kv, key, stored.ref);
  const changed = store.inPlay().find(isPending)?.order ?? 0;
  const mark = marks.findLast(({ from }) => from <= changed);
  if (!mark || stored.model !== turn.route.modelId) return undefined;

  saveTurnMarks(kv, key, stored.ref, marks.slice(0, marks.indexOf(mark)), clock.now());
  const stable = readVolatileSent(kv, key, stored.ref)?.stable;
  saveVolatileSent(kv, key, stored.ref, { sections: mark.sections, stable }, clock.now());
  saveMissed(kv, key, stored.ref, undefined, clock.now());
  const reverted = await rebuildSession(context, stored.generation + 1, { ...mark, ref: stored.ref });
  if (!reverted) return undefined;
  const session = { ...stored, ...reverted, contextTokens: undefined, updatedAt: clock.now() };
  new EngineSessionStore(db).save(session);
  return session;
}

interface SessionPrompt {
  system: SystemPrompt;
  offer: ToolOffer;
  /** What the session counts as having begun with. */
  start: SessionStart;
  /** What it has been told once this turn is through. */
  sent: VolatileSent;
  /** What it had been told before. */
  told?: VolatileSent;
  tellsOfStable: boolean;
}

/** A session that goes on keeps the stable prompt and the tools it began with, and reads of the changes. */
function sessionPrompt(context: AttemptContext, session: EngineSession | undefined): SessionPrompt {
  const { services, turn, prompt, key } = context;
  const promptKey = promptKeyOf(prompt.stable, context.offer.names);
  const began = readSessionStart(services.kv, key, session?.promptKey);
  const kept = began?.key === promptKey ? undefined : began;
  const offer = kept ? reofferTools(services, kept) : context.offer;
  const isSameOffer = offer.names.join() === context.offer.names.join();
  const { stableSections } = isSameOffer ? prompt : atOnce(attemptPrompt(services, turn, offer.names));

  const told = readVolatileSent(services.kv, key, session?.ref);
  const isNewToIt = !session || (!began && session.promptKey === promptKey);
  const known = isNewToIt ? textsByName(stableSections) : (told?.stable ?? textsByName(began?.sections ?? []));
  const stable = stableChanges(stableSections, known);
  const volatile = volatileChanges(withToldLacks(context, told?.sections), told?.sections);
  return {
    system: {
      stable: kept ? joinSections(kept.sections) : prompt.stable,
      volatile: [stable.text, volatile.text].filter(Boolean).join('\n\n'),
    },
    offer,
    start: began ?? {
      key: promptKey,
      native: offer.native.map(({ name }) => name),
      hub: offer.hub,
      sections: stableSections,
    },
    sent: { sections: volatile.sections, stable: stable.stable },
    told,
    tellsOfStable: Boolean(stable.text),
  };
}

/** Notes a turn that has ended. `mustStay`: it brought what the ledger cannot bring again, so no revert may pass it. */
function markTurn(
  { services: { kv, clock }, engine, key }: AttemptContext,
  ref: string,
  { turn, from, sections = {}, mustStay }: Partial<TurnMark> & { mustStay: boolean },
): void {
  if (!engine.caps.revert) return;
  const marks = readTurnMarks(kv, key, ref);
  if (mustStay) saveTurnMarks(kv, key, ref, [], clock.now());
  // The input of an unanswered turn is recorded anew in its old place, and the session holds it from the first time.
  else if (turn && from && from > (marks.at(-1)?.from ?? 0)) {
    saveTurnMarks(kv, key, ref, [...marks, { turn, from, sections }].slice(-maxMarks), clock.now());
  }
}

/** The engine reports the sum of the whole session. A sum that fell has started over. */
export function withOwnCost(
  result: EngineResult,
  before: { ref: string; usd: number } | undefined,
  ref: string,
): EngineResult {
  const { usage, costBeforeUsd = Infinity } = result;
  // The engine's own figure is the lower one after its process was killed, ours after a turn that reported no cost.
  const booked = Math.min(costBeforeUsd, before?.ref === ref ? before.usd : Infinity);
  if (usage?.costUsd === undefined || usage.costUsd < booked) return result;
  return { ...result, usage: { ...usage, costUsd: usage.costUsd - booked } };
}

/**
 * A new session of the engine's own, filled from the ledger. With `back`, the old one is taken back to before that turn
 * and gets only the items from there on. Nothing when the engine cannot do it.
 */
async function rebuildSession(
  context: AttemptContext,
  generation: number,
  back?: TurnMark & { ref: string },
): Promise<SessionRef | undefined> {
  const { services, turn, engine, key, prompt, offer } = context;
  if (!engine.caps.rebuild) return undefined;
  const { account, model } = turn.route;
  const cwd = turnFolder(services, turn.work);
  try {
    const entries = await services.ledger.readEntries(context.store);
    const items = historyItems(entries.filter(({ order }) => order >= (back?.from ?? 0)));
    if (items.length === 0) return undefined;
    const probe = await probeOnce(context, cwd);
    if (!probe.ok) {
      turn.note({ rebuild: 'skipped', why: probe.reason });
      return;
    }

    const about = { runId: turn.runId, agentId: key.agentId, account, model, cwd, generation, probe };
    const system = { stable: prompt.stable, volatile: prompt.volatile };
    const revert = back && { ref: back.ref, beforeTurn: back.turn };
    const made = await engine.rebuild?.({
      ...about,
      items,
      system,
      tools: offer.native,
      toolNames: offer.names,
      revert,
    });
    if (made) turn.note({ rebuild: back ? 'revert' : 'new', items: made.items });
    return made && { ref: made.ref, generation: made.generation };
  } catch (error) {
    services.log.warn('session not rebuilt', { runId: turn.runId, error: errorText(error) });
    turn.note({ rebuild: back ? 'revert_fallback' : 'fallback', why: firstChars(errorText(error), 200) });
    return;
  }
}

async function probeOnce({ engine, turn: { route } }: AttemptContext, cwd: string): Promise<RebuildProbe> {
  const known = probes.get(engine) ?? new Map<string, RebuildProbe>();
  const version = (await engine.rebuildVersion?.(route.account)) ?? '';
  const probe = known.get(version) ?? (await engine.probeRebuild?.(route.account, cwd)) ?? { ok: true };
  probes.set(engine, known.set(version, probe));
  return probe;
}
