import { errorText } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { SessionRef } from '../../engines/contract/engine-request.ts';
import type { RebuildProbe } from '../../engines/contract/session-requests.ts';
import { historyItems } from '../ledger/history/history-items.ts';
import { turnFolder } from '../presence/work-folder.ts';
import type { AttemptContext } from './attempt-context.ts';
import type { TurnMark } from './session-records.ts';

/** For each engine, by version. */
const probes = new WeakMap<Engine, Map<string, RebuildProbe>>();

/**
 * A new session of the engine's own, filled from the ledger. With `back`, the old one is taken back to before that turn
 * and gets only the items from there on. Nothing when the engine cannot do it.
 */
export async function rebuildSession(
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
